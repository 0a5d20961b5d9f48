import { html, nothing } from 'lit-html';
import type { U2 } from '../core';
import { lastItem, whenLabel } from './last-item';

const FLASH_MS = 1600;

export interface LastPorts {
  home: HTMLElement;
  redraw(): void;
}

/** The last dictation within reach, above all when it went into another program. */
export function createLast(u2: U2, { home, redraw }: LastPorts) {
  const { engine, ic, tr } = u2;
  let isOpen = false;
  let flashing: 'card' | 'pop' | null = null;
  let flashTimer: ReturnType<typeof setTimeout> | undefined;
  let entryAt = 0;
  let textAt = 0;

  u2.on('history', () => {
    entryAt = Date.now();
    redraw();
  });
  engine.home.onLastResult(() => {
    textAt = Date.now();
    redraw();
  });

  const item = () =>
    lastItem({
      entry: u2.history()[0],
      entryAt,
      record: engine.home.resultData(),
      text: engine.home.lastResult(),
      textAt,
    });

  async function copy(text: string, place: 'card' | 'pop'): Promise<boolean> {
    if (!(await u2.copyText(text))) return false;
    clearTimeout(flashTimer);
    flashing = place;
    flashTimer = setTimeout(() => {
      flashing = null;
      redraw();
    }, FLASH_MS);
    redraw();
    return true;
  }

  const card = () => home.querySelector<HTMLElement>('.last');
  const pop = () => home.querySelector<HTMLElement>('.last-pop');

  function close() {
    isOpen = false;
    redraw();
  }

  function press(text: string) {
    if (isOpen) return u2.closePops();
    u2.openPop({ opener: card()?.querySelector<HTMLElement>('.last-open') ?? null, panel: pop, close });
    isOpen = true;
    redraw();
    pop()?.querySelector<HTMLElement>('.is-main')?.focus({ preventScroll: true });
    copy(text, 'pop');
  }

  async function copyFromCard(text: string) {
    if (await copy(text, 'card')) u2.toast(tr('Скопировано'));
  }

  function insertElsewhere(text: string) {
    u2.closePops();
    const anchor = card();
    if (anchor) u2.pastePick(anchor, text);
  }

  const avatar = (id: string) => {
    const app = u2.appOf(id);
    return html`<span class="ava app-ico ${app.icon ? 'has-img' : ''}" .style=${app.icon ? '' : `background: ${app.c}`}>${u2.appIco(app)}</span>`;
  };

  function popView() {
    const last = item();
    if (!isOpen || !last) return nothing;
    const { id, text, from, to, when } = last;
    const copied = flashing === 'pop';
    return html`
      <div class="menu last-pop" role="dialog" aria-label=${tr('Последняя')}>
        <header>
          ${avatar(id)}
          <span class="grow"><b>${u2.appOf(id).name}</b>
            <small class="ss">${whenLabel(when, u2.lang())}${from ? html` ${when ? '· ' : ''}${u2.lp(from, to)}` : nothing}</small></span>
          <button class="round is-sm" title=${tr('Закрыть (Esc)')} aria-label=${tr('Закрыть (Esc)')} @click=${u2.closePops}>${ic('x', 'sm')}</button>
        </header>
        <p class="last-full" dir="auto">${text}</p>
        <div class="last-acts">
          <button class="btn is-main" @click=${() => copy(text, 'pop')}>${ic(copied ? 'check' : 'copy', 'sm')}${tr(copied ? 'Скопировано' : 'Копировать')}</button>
          <button class="btn" @click=${() => insertElsewhere(text)}>${tr('Вставить')}</button>
          <button class="btn" @click=${() => u2.show('journal')}>${tr('Журнал')}</button>
        </div>
      </div>`;
  }

  function view() {
    const last = item();
    if (!last?.text) return html`<div class="last is-empty"><p>${tr('Пока пусто')}</p></div>`;
    const { id, text } = last;
    return html`
      <div class="last ${isOpen ? 'is-open' : ''}">
        <button class="last-open" title=${tr('Открыть — текст сразу скопируется')} aria-expanded=${isOpen} @click=${() => press(text)}>
          ${avatar(id)}<span class="text" dir="auto">${text}</span>
        </button>
        <button class="round is-sm" title=${tr('Копировать')} aria-label=${tr('Копировать')} @click=${() => copyFromCard(text)}>
          ${ic(flashing === 'card' ? 'check' : 'copy', 'sm')}
        </button>
      </div>`;
  }

  return { view, popView };
}
