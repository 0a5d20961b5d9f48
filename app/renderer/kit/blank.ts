import { html, nothing, type TemplateResult } from 'lit-html';

export interface Blank {
  /** "busy": still on its way. "lost": it could not be read. */
  kind?: 'busy' | 'lost';
  text: string;
  /** The answer is in. Anything else waits a moment, since it may be over by then. */
  isSure?: boolean;
  /** Reads it once more. */
  again?(): void;
}

/** What stands where there is nothing to show. `retry` is what the button says. */
export const blankView = ({ kind, text, isSure, again }: Blank, retry: string): TemplateResult => html`
  <div class="empty ${isSure ? '' : 'late'} ${kind ? `is-${kind}` : ''}" role="status">
    <p>${text}</p>
    ${again ? html`<button class="btn" @click=${again}>${retry}</button>` : nothing}
  </div>`;
