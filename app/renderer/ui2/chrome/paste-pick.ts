import { html, nothing, render, type TemplateResult } from 'lit-html';
import type { InsertIntoReply, PasteTarget } from '../../../shared/records';
import { ask } from '../../kit/ask';
import { reasonOf } from '../../kit/reason';
import { COLOUR } from '../core/apps';
import type { Join } from '../u2';
import { placePicker } from './paste-place';

declare module '../u2' {
  interface U2 {
    /** Lets the person choose the window that the text goes into; the picker stands by the anchor. */
    pastePick(anchor: Element, text: string): Promise<void>;
  }
}

type Stage =
  | { name: 'list' }
  | { name: 'busy'; target: PasteTarget }
  | { name: 'done'; app: string; detail: string }
  | { name: 'failed'; isGone: boolean };

const CLOSES_MS = 2200;

/** The text is on the clipboard before anything else happens: whatever fails, it can be pasted by hand. */
export const joinPastePick: Join<'pastePick'> = (u2) => {
  const { api, tr, ic, isMac } = u2;
  const host = document.createElement('div');
  host.id = 'pastepick';
  u2.overlay.prepend(host);

  let text = '';
  let anchor: Element | null = null;
  let rows: readonly PasteTarget[] = [];
  let selected = 0;
  let stage: Stage | null = null;
  /** Counts the openings: answers and timers of an earlier one find another number. */
  let opening = 0;
  let closing: ReturnType<typeof setTimeout> | undefined;

  const nameOf = (app: string) => (app === 'Terminal' ? tr('Терминал') : app);
  const pasteKey = isMac ? '⌘V' : 'Ctrl+V';
  const pressHint = () => tr(`Текст скопирован — нажмите ${pasteKey} в нужном окне`);

  function subtitle(): string {
    if (stage?.name !== 'list' || rows.length === 0) return tr('Открытые программы на этом компьютере');
    if (isMac) return tr('Открытые программы — выберите');
    return tr('Открыто %1 окон — выберите', rows.length);
  }

  const face = ({ icon, color, letter }: PasteTarget) =>
    icon
      ? html`<span class="ava"><img src=${icon} alt="" /></span>`
      : html`<span class="ava" .style=${COLOUR.test(color) ? `background: ${color}; color: #fff` : ''}>${letter}</span>`;

  const row = (target: PasteTarget, index: number) => html`
    <button id="pastepick-${index}" class="opt ${index === selected ? 'is-active' : ''}" role="option" tabindex="-1"
      aria-selected=${index === selected} @pointermove=${() => select(index)} @click=${() => pick(index)}>
      ${face(target)}
      <span class="grow">
        <b class="cut">${nameOf(target.app)}</b>
        ${target.title ? html`<span class="ss cut">${target.title}</span>` : nothing}
      </span>
      ${target.terminal ? html`<span class="tag">${tr('терминал')}</span>` : nothing}
      <span class="go">${ic('arrow', 'sm')}</span>
    </button>`;

  const list = () => html`
    <div class="targets" role="listbox" aria-label=${tr('Куда вставить?')}>${rows.map(row)}</div>
    <footer>${ic('copy', 'sm')}<span class="grow">${tr('Текст уже скопирован')}</span>
      <span class="kbd">↑</span><span class="kbd">↓</span><span class="kbd">${isMac ? '↩' : 'Enter'}</span></footer>`;

  const message = (sign: TemplateResult, title: string, detail: string) => html`
    <div class="told" role="status">${sign}<b>${title}</b><span class="ss">${detail}</span></div>`;

  function body() {
    switch (stage?.name) {
      case 'busy':
        return message(html`<i class="spin"></i>`, tr('Вставляю в %1…', nameOf(stage.target.app)), stage.target.title);
      case 'done':
        return message(ic('check', 'lg'), tr('Вставлено в %1', stage.app), stage.detail);
      case 'failed':
        return message(ic('alert', 'lg'), tr('Не вставилось'), stage.isGone ? tr('Это окно уже закрыли') : pressHint());
      default:
        if (rows.length > 0) return list();
        return message(html``, tr('Открытых программ не видно'), tr(`Текст скопирован — вставьте сами: ${pasteKey}`));
    }
  }

  function draw() {
    render(
      stage
        ? html`
          <div class="menu paste pop" role="dialog" aria-labelledby="pastepick-title" tabindex="-1"
            aria-activedescendant=${stage.name === 'list' && rows.length ? `pastepick-${selected}` : nothing}>
            <header>
              ${ic('enter')}
              <span class="grow"><b id="pastepick-title">${tr('Куда вставить?')}</b><span class="ss">${subtitle()}</span></span>
              <button class="round is-sm" title=${tr('Закрыть (Esc)')} aria-label=${tr('Закрыть (Esc)')}
                @click=${u2.closePops}>${ic('x', 'sm')}</button>
            </header>
            ${body()}
          </div>`
        : nothing,
      host,
    );
    place();
  }

  function place() {
    const panel = host.querySelector<HTMLElement>('.paste');
    if (!panel || !anchor) return;
    const frame = host.getBoundingClientRect();
    const { left, top, bottom, width } = anchor.getBoundingClientRect();
    const area = { centre: left + width / 2 - frame.left, top: top - frame.top, bottom: bottom - frame.top };
    const at = placePicker(area, { width: frame.width, height: frame.height }, panel.offsetHeight);
    panel.style.left = `${at.left}px`;
    panel.style.top = `${at.top}px`;
    panel.classList.toggle('is-above', at.isAbove);
  }

  function show(next: Stage | null) {
    clearTimeout(closing);
    stage = next;
    draw();
  }

  function select(index: number) {
    if (index === selected) return;
    selected = index;
    draw();
  }

  function settle(target: PasteTarget, answer: InsertIntoReply | null) {
    if (!answer?.ok) return show({ name: 'failed', isGone: answer?.error === 'the window is gone' });
    const { app = target.app, title = target.title, ms = 0 } = answer;
    show({ name: 'done', app: nameOf(app), detail: [title, u2.fmtS(ms)].filter(Boolean).join(' · ') });
    closing = setTimeout(u2.closePops, CLOSES_MS);
  }

  async function pick(index: number) {
    const target = rows[index];
    if (!target || stage?.name === 'busy') return;
    const mine = opening;
    show({ name: 'busy', target });
    const answer = await ask(() => api.insertInto(target.wid, text));
    if (mine === opening && stage) settle(target, answer);
  }

  /** Where no windows can be listed, the text goes to the one that had the cursor. */
  async function insertPlainly() {
    const answer = await ask(() => api.insertText(text));
    if (answer?.ok === false) u2.toast(reasonOf(answer, pressHint()), null, 'err');
  }

  async function pastePick(by: Element, wanted: string) {
    u2.closePops();
    const mine = ++opening;
    text = wanted;
    anchor = by;
    selected = 0;
    u2.copyText(wanted);
    const answer = await ask(() => api.listWindows());
    if (mine !== opening) return;
    if (!answer?.ok) return insertPlainly();
    rows = answer.windows ?? [];
    u2.openPop({
      // The focus goes back to it; a whole card takes none.
      opener: by.querySelector('button') ?? (by instanceof HTMLElement ? by : null),
      panel: () => host.firstElementChild,
      close() {
        opening++;
        show(null);
      },
    });
    show({ name: 'list' });
    host.querySelector<HTMLElement>('.paste')?.focus();
  }

  const KEYS: Record<string, () => void> = {
    Escape: u2.closePops,
    ArrowDown: () => step(1),
    ArrowUp: () => step(-1),
    Enter: () => void pick(selected),
  };
  function step(by: 1 | -1) {
    selected = (selected + by + rows.length) % rows.length;
    show({ name: 'list' });
    host.querySelector('.is-active')?.scrollIntoView({ block: 'nearest' });
  }

  // Before every other key of the window, and only while it is open.
  window.addEventListener(
    'keydown',
    (event) => {
      const act = stage && KEYS[event.key];
      if (!act || (event.key !== 'Escape' && (rows.length === 0 || stage?.name === 'busy'))) return;
      if (event.key === 'Enter' && (event.target as Element).closest('#pastepick header')) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      act();
    },
    true,
  );
  window.addEventListener('resize', place);
  return { pastePick };
};
