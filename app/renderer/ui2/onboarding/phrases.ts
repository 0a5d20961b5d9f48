import { html, type TemplateResult } from 'lit-html';

/** A phrase whose first value stands out. */
export function withBold(phrase: string, value: unknown): TemplateResult {
  const [before, after] = phrase.split('%1');
  return html`${before}<b>${value}</b>${after}`;
}
