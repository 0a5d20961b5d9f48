import { html, render } from 'lit-html';
import type { PillListItem } from '../../shared/pill';
import type { PillVerbs } from '../../shared/verbs';
import type { Call } from './call';
import type { Chips } from './chips';
import { byId, onPress } from './elements';
import { languageName } from './flags';
import type { Frame } from './frame';
import type { Result } from './result';
import type { Words } from './words';

const LEAVE_MS = 1300;
const SHOW_TICK_MS = 420;

type HubData = Omit<Extract<PillVerbs['hub']['reply'], { ok: true }>, 'ok'>;
type Row = 'lang' | 'tone' | 'audience' | 'role';
const ROWS: readonly Row[] = ['lang', 'tone', 'audience', 'role'];

export interface HubPorts {
  call: Call;
  frame: Frame;
  words: Words;
  chips: Chips;
  result: Result;
}

export type Hub = ReturnType<typeof createHub>;

/** The pill's own menu: speak, the last dictation, how the next one is written. */
export function createHub({ call, frame, words, chips, result }: HubPorts) {
  const { tr } = words;
  const hub = byId('hub');
  const pick = byId('hPick');
  const copy = byId('hCopy');
  let hubData: Partial<HubData> = {};
  let isKnown = false;
  let hubFetch: Promise<void> | null = null;
  let hubPicking: Row | '' = '';
  let hubLeave = 0;

  function fillHub(data: Partial<HubData> = hubData): void {
    hubData = data;
    const last = (data.last ?? '').trim().replace(/\s+/g, ' ');
    byId('hLast').textContent = last ? `«${last}»` : tr('Здесь будет последняя диктовка');
    byId('hLast').classList.toggle('is-empty', !last);
    for (const id of ['hPaste', 'hCopy']) (byId(id) as HTMLButtonElement).disabled = !last;
    byId('hMute').classList.toggle('is-on', data.muted === true);
    byId('hMuteT').textContent = tr(data.muted ? 'Включить микрофон' : 'Выключить микрофон');
    for (const row of ROWS) byId(`hv-${row}`).textContent = languageName(data[row]?.label ?? '');
    byId('hubSub').textContent = `${byId('hoverKey').textContent} ${byId('hoverTxt').textContent || tr('— говорить')}`;
  }

  /** One question at a time. The menu opens with what the pointer's arrival has fetched. */
  function prefetchHub(): Promise<void> {
    hubFetch ??= call('hub').then((reply) => {
      hubFetch = null;
      if (!reply.ok) return;
      isKnown = true;
      hubData = reply;
    });
    return hubFetch;
  }

  function closePick(): void {
    hubPicking = '';
    hub.classList.remove('is-picking');
  }

  async function bringUpToDate(): Promise<void> {
    await prefetchHub();
    if (frame.state() === 'hub') fillHub();
  }

  async function openHub(): Promise<void> {
    closePick();
    copy.classList.remove('is-done');
    if (!isKnown) await prefetchHub();
    // A dictation may have begun while the menu waited for its data.
    if (frame.state() !== 'hover' && frame.state() !== 'idle') return;
    fillHub();
    frame.go('hub');
    // The pointer may have gone while the menu waited.
    if (!frame.isUnderPointer()) left();
    await bringUpToDate();
  }

  function closeHub(): void {
    if (frame.state() !== 'hub') return;
    const over = frame.isUnderPointer();
    frame.go(over ? 'hover' : 'idle');
    void call('hover', { over, card: false, chip: false });
  }

  function left(): void {
    if (frame.state() === 'hub') hubLeave = window.setTimeout(closeHub, LEAVE_MS);
  }

  async function choose(id: string): Promise<void> {
    const kind = hubPicking;
    if (!kind) return;
    drawChoices(kind, shownItems, id);
    await call('set', { kind, id });
    // An answer that is on its way may not know of it yet.
    await hubFetch;
    await bringUpToDate();
    if (hubPicking === kind) closePick();
  }

  let shownItems: readonly PillListItem[] = [];
  function drawChoices(row: Row, items: readonly PillListItem[], chosen = hubData[row]?.id): void {
    shownItems = items;
    const label = hub.querySelector(`[data-k="${row}"] span`)?.textContent ?? '';
    const chip = ({ id, label }: PillListItem) => html`
      <button type="button" tabindex="-1" class="chip ${id === chosen ? 'is-on' : ''}" @click=${() => choose(id)}>
        ${languageName(label)}
      </button>`;
    render(
      html`<button type="button" tabindex="-1" class="chip" @click=${closePick}>‹ ${label}</button>
        ${items.length ? items.map(chip) : html`<p>${tr('Пока пусто — создайте в Murvo')}</p>`}`,
      pick,
    );
  }

  async function openRow(row: Row): Promise<void> {
    hubPicking = row;
    const reply = await call('lists', { kind: row });
    if (hubPicking !== row || frame.state() !== 'hub') return;
    // An unreadable list is not an empty one.
    if (!reply.ok) return closePick();
    drawChoices(row, reply.items);
    hub.classList.add('is-picking');
  }

  async function pasteLast(): Promise<void> {
    const { news } = result;
    const { ok } = await call('paste-last');
    if (news !== result.news) return;
    chips.toPill(tr(ok ? 'Вставлено' : 'Курсор не в поле — щёлкните, куда вставить'));
  }

  async function copyLast(): Promise<void> {
    const { news } = result;
    const { ok } = await call('copy-last');
    if (!ok || news !== result.news) return;
    copy.classList.add('is-done');
    setTimeout(() => {
      if (news === result.news) chips.toPill(tr('Скопировано'), true);
    }, SHOW_TICK_MS);
  }

  async function switchMicrophone(): Promise<void> {
    const reply = await call('mute', { on: !hubData.muted });
    if (!reply.ok) return;
    frame.mute(reply.muted);
    fillHub({ ...hubData, muted: reply.muted });
  }

  onPress('hMore', openHub);
  onPress('hubX', closeHub);
  onPress('hSpeak', () => call('toggle'));
  onPress('hPaste', pasteLast);
  onPress('hCopy', copyLast);
  onPress('hMute', switchMicrophone);
  onPress('hHide', () => call('hide-hour'));
  for (const row of ROWS) hub.querySelector(`[data-k="${row}"]`)?.addEventListener('click', () => void openRow(row));
  for (const tab of hub.querySelectorAll<HTMLElement>('[data-tab]')) {
    tab.addEventListener('click', () => {
      void call('open-tab', { tab: tab.dataset.tab ?? '' });
      closeHub();
    });
  }

  return {
    openHub,
    prefetchHub,
    left,
    keepOpen: () => clearTimeout(hubLeave),
    /** Somebody else may be signed in when the pill comes back. */
    forget(): void {
      isKnown = false;
      hubData = {};
    },
  };
}
