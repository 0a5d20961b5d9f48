import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { TextKey } from '../../../texts';
import { onEnter } from '../../kit/fields';
import { icon, type Sheet } from '../sheet';

/** What could not be read is its own way to try again. */
export const retryLine = (line: string, retry: () => unknown) => html`
  <button class="words-retry" @click=${retry}>${icon('retry')}${line}</button>`;

export const focusOn = ({ afterDrawing }: Sheet, selector: string) =>
  afterDrawing(() => document.querySelector<HTMLElement>(selector)?.focus());

/** For when the last word of a list may have taken the keyboard with it. */
export const keepFocus = ({ afterDrawing }: Sheet, selector: string) =>
  afterDrawing(() => {
    if (document.activeElement === document.body) document.querySelector<HTMLElement>(selector)?.focus();
  });

export interface AddRowOptions {
  id: string;
  placeholder: TextKey;
  /** Characters that it takes. */
  most?: number;
  /** Gives whether the text has done its job. */
  add(typed: string): Promise<boolean>;
}

/** A field for one more word. What did not get in comes back, unless something else was typed meanwhile. */
export function createAddRow({ text, redraw }: Sheet, { id, placeholder, most, add }: AddRowOptions) {
  let typed = '';

  async function enter() {
    const sent = typed;
    if (!sent.trim()) return;
    typed = '';
    redraw();
    if ((await add(sent)) || typed) return;
    typed = sent;
    redraw();
  }

  return () => html`
    <div class="field words-add">
      <input id=${id} maxlength=${most ?? nothing} dir="auto" autocomplete="off" spellcheck="false"
        placeholder=${text(placeholder)} aria-label=${text(placeholder)} .value=${live(typed)}
        @input=${(event: Event) => {
          typed = (event.target as HTMLInputElement).value;
        }}
        @keydown=${(event: KeyboardEvent) => onEnter(event, enter)} />
      <button class="round is-sm" aria-label=${text('addWord')} @click=${enter}>${icon('plus')}</button>
    </div>`;
}

export interface WordChip {
  label: string;
  classes?: string;
  title?: string;
  /** The profession that it stands for. */
  trade?: string;
  press?(): void;
  remove(): void;
  removeLabel: string;
}

/** Delete takes it out as well; the keyboard need not visit the cross of a chip that can be pressed. */
export function wordChip({ label, classes = '', title = '', trade, press, remove, removeLabel }: WordChip) {
  const keys = (event: KeyboardEvent) => {
    if (event.key !== 'Delete' && event.key !== 'Backspace') return;
    event.preventDefault();
    remove();
  };
  return html`
    <li class="term ${classes}" data-trade=${trade ?? nothing} @keydown=${keys}>
      ${
        press
          ? html`<button class="word-of cut" title=${title} aria-keyshortcuts="Delete" dir="auto" @click=${press}>${label}</button>`
          : html`<span class="cut" dir="auto">${label}</span>`
      }
      <button class="word-x" tabindex=${press ? -1 : 0} title=${removeLabel} aria-label="${removeLabel} ${label}" @click=${remove}>${icon('x')}</button>
    </li>`;
}
