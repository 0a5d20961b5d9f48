import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { IconName } from '../core/icons';
import type { U2 } from '../u2';
import type { createPickers, PickerKey } from './pickers';

const LEAST_HEIGHT = 76;
const MOST_HEIGHT = 168;
/** The composer has arrived by then. */
const FOCUS_AFTER_MS = 180;

export interface ComposerPorts {
  home: HTMLElement;
  redraw(): void;
  pickers: Pick<ReturnType<typeof createPickers>, 'press' | 'isOpen'>;
  stir(): void;
}

/** Typing in place of speaking: the words go the way of a dictation. */
export function createComposer(u2: U2, { home, redraw, pickers, stir }: ComposerPorts) {
  const { engine, ic, tr } = u2;
  const { value: text, type } = engine.records.typed;
  let typing = false;
  let sending = false;

  const field = () => home.querySelector<HTMLTextAreaElement>('.comp textarea');

  function setTyping(on: boolean) {
    if (on === typing) return;
    typing = on;
    u2.closePops();
    redraw();
    if (!on) return field()?.blur();
    fitField();
    stir();
    setTimeout(() => void (typing && field()?.focus({ preventScroll: true })), FOCUS_AFTER_MS);
  }

  function fitField() {
    const area = field();
    if (!area) return;
    area.style.height = '';
    area.style.height = `${Math.min(MOST_HEIGHT, Math.max(LEAST_HEIGHT, area.scrollHeight))}px`;
  }

  function typed() {
    type(field()?.value ?? '');
    fitField();
    stir();
    redraw();
  }

  async function sendTyped() {
    const sent = text().trim();
    if (!sent || sending) return;
    sending = true;
    setTyping(false);
    u2.wait.typedNext();
    const went = await engine.result.sendTypedText(sent);
    sending = false;
    if (went && text().trim() === sent) {
      type('');
      redraw();
      fitField();
    } else if (!went && engine.home.homeState() === 'idle' && u2.screen() === 'home') setTyping(true);
  }

  function key(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    sendTyped();
  }

  const chip = (name: PickerKey, icon: IconName, title: string) => html`
    <button class="btn is-sm is-quiet" aria-haspopup="menu" aria-expanded=${pickers.isOpen(name)} @click=${pickers.press(name)}>
      ${ic(icon, 'sm')}${tr(title)}: <b>${u2.dimLabel(name)}</b>
    </button>`;

  return {
    typing: () => typing,
    setTyping,

    button: () => html`
      <div class="corner is-l">
        <span class="cap" aria-hidden="true">${tr('Напечатать')}</span>
        <button class="aa" title=${tr('Напечатать вместо голоса')} aria-label=${tr('Напечатать вместо голоса')} aria-pressed=${typing}
          @click=${() => setTyping(!typing)}>Aa</button>
      </div>`,

    view: () => html`
      <div class="comp ${text().trim() ? 'has-text' : ''}">
        <textarea rows="3" dir="auto" spellcheck="false" aria-label=${tr('Напечатать')} .value=${live(text())}
          @input=${typed} @keydown=${key}
          placeholder=${tr('Напишите как придёт — Murvo допишет как надо')}></textarea>
        <div class="comp-line">
          ${chip('who', 'people', 'Кому')}
          ${chip('tone', 'tone', 'Тон')}
          <span class="grow"></span>
          <span class="tag">${tr('Enter — отправить')}</span>
          <button id="u2-type-send" class="round send" title=${tr('Отправить (Enter)')} aria-label=${tr('Отправить (Enter)')}
            @click=${sendTyped}>${ic('up')}</button>
        </div>
      </div>`,
  };
}
