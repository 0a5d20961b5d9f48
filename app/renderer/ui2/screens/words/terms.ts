import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { onEnter } from '../../../kit/fields';
import { walkList } from '../../../kit/walk';
import type { Unsent } from '../../../records/unsent';
import type { U2 } from '../../u2';

export interface TermsOptions {
  id: string;
  placeholder: string;
  /** Characters a word has at most. */
  most: number;
  typed: Unsent<string>;
  words(): readonly string[];
  /** Tells the person what came of it, and gives whether the word is in the list. */
  add(word: string): Promise<boolean>;
  remove(word: string): Promise<unknown>;
}

/** A list of words that are added and taken out one by one. */
export function createTerms(
  u2: U2,
  draw: () => void,
  { id, placeholder, most, typed, words, add, remove }: TermsOptions,
) {
  const { ic, tr } = u2;
  const field = () => document.querySelector<HTMLInputElement>(`#${id}`);
  /** Among two hundred words the Tab key stops at one. */
  let stop = 0;

  async function enter() {
    const input = field();
    if (!input) return;
    const word = typed.value().trim();
    input.focus();
    if (!word) return u2.toast(tr('Сначала впишите слово'), null, 'err');
    // Free for the next one at once; what did not get in comes back.
    typed.type('');
    const added = add(word);
    draw();
    const list = input.closest('.card')?.querySelector('.terms');
    list?.scrollTo(0, list.scrollHeight);
    if ((await added) || typed.value()) return;
    typed.type(word);
    draw();
  }

  function takeOut(word: string, { currentTarget }: Event) {
    remove(word);
    draw();
    // The last one took the keyboard with it.
    if (currentTarget instanceof Element && !currentTarget.isConnected) field()?.focus();
  }

  function stopAt(at: number) {
    if (at === stop) return;
    stop = at;
    draw();
  }

  return () => html`
    <div class="field add">
      <input id=${id} maxlength=${most} dir="auto" placeholder=${tr(placeholder)} aria-label=${tr(placeholder)}
        .value=${live(typed.value())} @input=${({ target }: Event) => typed.type((target as HTMLInputElement).value)}
        @keydown=${(event: KeyboardEvent) => onEnter(event, enter)} />
      <button class="round is-sm" aria-label=${tr('Добавить слово')} @click=${enter}>${ic('plus')}</button>
    </div>
    ${
      words().length > 0
        ? html`
          <ul class="terms" @keydown=${(event: KeyboardEvent) => walkList(event, { row: '.term', control: 'button', isFlowing: true })}>
            ${words().map(
              (word, at) => html`
                <li class="term"><span class="cut" dir="auto">${word}</span>
                  <button aria-label="${tr('Убрать')} ${word}" tabindex=${at === Math.min(stop, words().length - 1) ? 0 : -1}
                    @focus=${() => stopAt(at)} @click=${(event: Event) => takeOut(word, event)}>${ic('x')}</button>
                </li>`,
            )}
          </ul>`
        : nothing
    }`;
}
