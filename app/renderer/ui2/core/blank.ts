import { html, nothing, type TemplateResult } from 'lit-html';
import type { Join } from '../u2';

export interface Blank {
  /** "busy": still on its way. "lost": it could not be read. */
  kind?: 'busy' | 'lost';
  text: string;
  /** Reads it once more. */
  again?(): void;
}

declare module '../u2' {
  interface U2 {
    /** What stands where a screen has nothing to show. */
    blank(blank: Blank): TemplateResult;
  }
}

export const joinBlank: Join<'blank'> = ({ engine }) => ({
  blank: ({ kind, text, again }) => html`
    <div class="empty late ${kind ? `is-${kind}` : ''}" role="status">
      <p>${text}</p>
      ${again ? html`<button class="btn" @click=${again}>${engine.language.text('genericRetry')}</button>` : nothing}
    </div>`,
});
