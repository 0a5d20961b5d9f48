/*
 * Keeps the list of saved calls and draws it by days, with as many rows as the long list allows
 * for now. `load` replaces the whole list and `drop` takes out one row; both then redraw. The list
 * is null until the first successful read, which `count` passes on so that "not read" and "none"
 * stay apart. The wording for length, languages and marks is shared with the sheet of a single
 * call.
 */
import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { CallRow } from '../../../../shared/calls';
import { ask } from '../../../kit/ask';
import { latest } from '../../../kit/latest';
import { byDay, firstOf } from '../../core/day-groups';
import { createLongList } from '../../core/long-list';
import type { U2 } from '../../u2';
import type { CallsState } from './state';

const ROW_HEIGHT = 76;

/** What a call is described by, in its row and in its sheet. */
export function createFacts({ tr }: U2, { nameOf }: CallsState) {
  return {
    // Rounds to whole seconds first, with 1 as the least, and then to whole minutes. So 0.2 gives
    // 1 second, 59.6 gives 1 minute, and 3599 rounds up to 60 minutes and is written as 1 hour 0
    // minutes.
    lenOf(seconds: number): string {
      const whole = Math.max(1, Math.round(seconds));
      if (whole < 60) return tr('%1 с', whole);
      const minutes = Math.round(whole / 60);
      return minutes < 60 ? tr('%1 мин', minutes) : tr('%1 ч %2 м', Math.floor(minutes / 60), minutes % 60);
    },
    langPair: ({ from, to }: Pick<CallRow, 'from' | 'to'>) =>
      `${from === 'auto' ? tr('Авто') : nameOf(from)} → ${to ? nameOf(to) : tr('как говорят')}`,
    keysWord: (count: number) => tr('%1 важных', count),
  };
}

export interface KeptPorts {
  state: CallsState;
  redraw(): void;
  open(id: string): void;
}

/** The calls that this computer keeps, by days. */
export function createKept(u2: U2, { state, redraw, open }: KeptPorts) {
  const { api, ic, tr } = u2;
  const { lenOf, langPair, keysWord } = createFacts(u2, state);
  const turn = latest();
  const list = createLongList({ rowHeight: ROW_HEIGHT, redraw });
  let calls: readonly CallRow[] | null = null;

  const rowView = (call: CallRow) => html`
    <button class="past" data-id=${call.id} @click=${() => open(call.id)}>
      ${ic('call', 'sm')}
      <span class="past-meta"><b class="num">${u2.hm(call.started)}</b><span class="cut">${lenOf(call.seconds)} · ${langPair(call)}</span></span>
      ${call.marked > 0 ? html`<span class="keys">${ic('star', 'sm')}${keysWord(call.marked)}</span>` : nothing}
      ${ic('right', 'sm')}
      <span class="gist" dir="auto">${call.gist || call.key || call.first}</span>
    </button>`;

  function rows() {
    // Before the first read nothing is drawn, so the text for an empty list does not show too
    // early.
    if (!calls) return nothing;
    if (calls.length === 0) {
      const text = state.settings().privateByDefault
        ? 'Звонки не сохраняются: включён приватный режим.'
        : 'Пока нет сохранённых звонков. Каждый звонок сохранится здесь сам — с переводом и отмеченным важным.';
      return html`<div class="empty"><p>${tr(text)}</p></div>`;
    }
    const days = byDay(calls, { timeOf: ({ started }) => started, isPinned: () => false });
    return html`
      ${repeat(
        firstOf(days, list.drawn()),
        ({ key }) => key,
        ({ items }) => html`
          <h2 class="cap past-day">${u2.dayOf(items[0]?.started)}</h2>
          ${repeat(items, ({ id }) => id, rowView)}`,
      )}
      ${list.rest(calls.length)}`;
  }

  return {
    /** Null until they were read. */
    count: () => calls?.length ?? null,
    async load() {
      // Reads can overlap, as after a call's end. An answer whose turn has passed is thrown away,
      // so it can't put an older list over a newer one, and a failed read leaves the list as it
      // was.
      const isCurrent = turn();
      const answer = await ask(api.callsHistoryList);
      if (!answer || !isCurrent()) return;
      calls = answer.calls;
      redraw();
    },
    drop(id: string) {
      // A list that was not read yet stays null and does not turn into an empty one.
      calls = calls?.filter((call) => call.id !== id) ?? null;
      redraw();
    },
    pastView: (isShown: boolean) =>
      html`<div id="calls-past" class="feed-past" ?hidden=${!isShown} @scroll=${list.scrolled}>${rows()}</div>`,
  };
}
