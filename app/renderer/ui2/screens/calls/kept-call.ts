/*
 * Shows one kept call in a sheet: its summary, the questions about it, the important lines and the
 * whole talk. `open` reads the record into `call`, and the sheet's callbacks draw from that on
 * each redraw. Changes replace `call` with a copy that shares the same `lines` array, which lets
 * the long talk stay as it was drawn. Questions asked here and summaries under way are held by
 * call id, outside the record, because their answers may come when another call is open. A summary
 * arrives through `setSummary`, as the answer to a request or as a push.
 */
import { html, nothing } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { keyed } from 'lit-html/directives/keyed.js';
import type { CallLine, CallRecord, CallSummary } from '../../../../shared/calls';
import { ask } from '../../../kit/ask';
import type { U2 } from '../../u2';
import { type createAsking, KEPT_QUESTIONS, keptQuestion, type Question } from './asking';
import { copyOfCall, hasSummary, mainTexts, nearestLine } from './call-text';
import { createFacts } from './kept';
import { assistantWords, positionLabel, reasonsOf } from './marks';
import type { CallsState } from './state';

/** Somebody else's summary, which never comes when it fails. */
const SUMMARY_MS = 70_000;
/**
 * Rows in one block of the talk.
 */
const PART = 50;

export interface KeptCallPorts {
  state: CallsState;
  asking: ReturnType<typeof createAsking>;
  /** The list is to be read again. */
  reload(): void;
  /** The call is deleted. */
  drop(id: string): void;
}

/** One kept call in full, over the window. */
export function createKeptCall(u2: U2, { state, asking, reload, drop }: KeptCallPorts) {
  const { api, ic, toast, tr } = u2;
  const { lenOf, langPair, keysWord } = createFacts(u2, state);
  let call: CallRecord | null = null;
  /** By call: a question may be answered when its call has been closed and opened again. */
  const asked = new Map<string, readonly Question[]>();
  // Ids of the calls whose summary is awaited. While an id is in here, its sheet shows the waiting
  // text in place of the button, also after it was closed and opened again.
  const summing = new Set<string>();

  // Lines without text are left out before anything is numbered. The indexes in `data-line`,
  // `lead` and `nearestLine` all count within this shorter list, so the views must be given it and
  // not `record.lines`.
  const said = ({ lines }: CallRecord) => lines.filter(({ text }) => text);
  const isKey = ({ mark }: CallLine) => mark !== undefined && mark.length > 0;

  async function open(id: string) {
    u2.closePops();
    // A call that can't be read may be gone from the disk, so the list is read again along with
    // the message.
    const answer = await ask(() => api.callsHistoryRead(id));
    if (!answer?.ok) {
      toast(tr('Не получилось открыть звонок'), null, 'err');
      return reload();
    }
    call = answer.call;
    // The others are in the record by now.
    asked.set(id, asked.get(id)?.filter(({ wait }) => wait) ?? []);
    // The same sheet serves one call after another, so its body is put back to the top for the new
    // one.
    sheet.open();
    sheet.element.querySelector('.sheet-body')?.scrollTo(0, 0);
  }

  // Takes a summary for any call, open or not. The list is read again in both cases, since its
  // rows show the gist.
  function setSummary(id: string, summary: CallSummary) {
    summing.delete(id);
    // Another call may have been opened while this one was summed up; then only the list learns of
    // it.
    if (call?.id === id) call = { ...call, summary };
    sheet.redraw();
    reload();
  }

  async function summarize({ id }: CallRecord) {
    summing.add(id);
    sheet.redraw();
    const answer = await ask(() => api.callsSummary(id));
    if (answer?.ok) return setSummary(id, answer.summary);
    // The id stays in `summing`, so the waiting text stays too, until `setSummary` or the timer
    // takes it out. `delete` gives false when the id is already gone, and the timer then draws
    // nothing.
    if (answer?.error === 'busy') {
      // It comes as a push.
      setTimeout(() => summing.delete(id) && sheet.redraw(), SUMMARY_MS);
      return;
    }
    summing.delete(id);
    sheet.redraw();
    const isOffline = answer?.error === 'offline';
    const why = isOffline ? 'Нужен интернет, чтобы сделать итог' : 'Не получилось сделать итог — попробуйте ещё раз';
    toast(tr(why), null, 'err');
  }

  async function remove({ id }: CallRecord) {
    if (!(await u2.confirm(tr('Удалить этот звонок?'), tr('Удалить')))) return;
    const answer = await ask(() => api.callsHistoryRemove(id));
    if (!answer?.ok) return toast(tr('Не получилось удалить'), null, 'err');
    // The sheet may show another call by the time the answer comes, and that one stays open.
    // `drop` takes the row away at once, without waiting for the list to be read.
    if (call?.id === id) sheet.close();
    drop(id);
    reload();
    toast(tr('Звонок удалён'));
  }

  async function copy(record: CallRecord) {
    // Empty when no line has text and there is no summary; the clipboard is then left as it was.
    const text = copyOfCall({ ...record, lines: said(record) }, tr);
    if (!text) return;
    if (await u2.copyText(text)) toast(tr('Скопировано'));
    else toast(tr('Не удалось скопировать'), null, 'err');
  }

  function lead(index: number) {
    // Finds the row in the whole talk by the number that `partsOf` gave it. The rows under the
    // important heading have no such number, so they are never the target.
    const line = sheet.element.querySelector(`[data-line="${index}"]`);
    line?.scrollIntoView({ block: 'center', behavior: 'smooth' });
    line?.animate([{ background: 'var(--accent-line)' }, {}], { duration: 1600, easing: 'ease-out' });
  }

  function talk(line: CallLine) {
    const [main, second] = mainTexts(line);
    const name = tr(line.me ? 'Вы' : 'Собеседник');
    // Spreading the name splits it by code points, so a first character made of two UTF-16 units
    // is not cut in half.
    const face = line.me ? ([...(u2.acctInfo().name || name)][0] ?? '').toUpperCase() : ic('person', 'sm');
    const why = reasonsOf(u2, line);
    return html`
      <span class="ava is-round" aria-hidden="true">${face}</span>
      <div>
        <header>
          <b>${name}</b><span class="count num">${positionLabel(line.at)}</span>
          ${isKey(line) ? html`<span class="keys">${ic('star', 'sm')}${why}</span>` : nothing}
          ${line.fixed ? html`<span class="count">${tr('исправлено')}</span>` : nothing}
        </header>
        <p class="lead" dir="auto">${main}</p>
        ${second ? html`<p class="own" dir="auto">${second}</p>` : nothing} ${assistantWords(u2, line.ai)}
      </div>`;
  }

  function summaryView(record: CallRecord, lines: readonly CallLine[]) {
    const { id, summary } = record;
    const head = html`<h3 class="cap">${tr('Итог')}</h3>`;
    // Without a summary there are three cases: one under way shows the waiting text, a call
    // without words shows nothing, and otherwise the button is offered.
    if (!hasSummary(summary)) {
      if (summing.has(id))
        return html`<section>${head}<p class="dim" role="status">${tr('Пишу итог звонка…')}</p></section>`;
      if (lines.length === 0) return nothing;
      return html`
        <section>${head}
          <div class="sum-get">
            <p class="grow dim">${tr('Коротко: о чём говорили и что решили')}</p>
            <button class="btn" data-act="summary" @click=${() => summarize(record)}>${ic('sparkle')}${tr('Итог звонка')}</button>
          </div>
        </section>`;
    }
    // A point with no time gets index -1, finds no line and is drawn as plain text. Otherwise it
    // leads to the nearest line and shows that line's time, not its own: a point at 15 between
    // lines at 10 and 20 shows 10.
    return html`
      <section>${head}
        ${summary.gist ? html`<p class="gist" dir="auto">${summary.gist}</p>` : nothing}
        ${summary.points.map(({ text, at }) => {
          const index = nearestLine(lines, at);
          const line = lines[index];
          if (!line) return html`<p class="point"><span class="num">·</span><span dir="auto">${text}</span></p>`;
          return html`
            <button class="point" data-tip=${tr('Показать в разговоре')} @click=${() => lead(index)}>
              <span class="num">${positionLabel(line.at)}</span><span dir="auto">${text}</span>
            </button>`;
        })}
      </section>`;
  }

  // Those in the record come first, then the ones asked since it was read.
  const questions = ({ id, qa = [] }: CallRecord) => [...qa.map(keptQuestion), ...(asked.get(id) ?? [])];

  /** A kept question that was saved by hand stays so as long as its call is open. */
  const putFor = (id: string) => (question: Question) => {
    const before = asked.get(id) ?? [];
    // A key such as h2 stands for entry 2 of the record's `qa`, which is marked as saved in a copy
    // of the record. Other questions go to `asked`: one with a known key is replaced where it
    // stands, a new one is added at the end.
    const kept = /^h(\d+)$/.exec(question.key);
    if (kept && call?.id === id) {
      call = {
        ...call,
        qa: (call.qa ?? []).map((one, index) => (index === Number(kept[1]) ? { ...one, saved: true } : one)),
      };
    } else {
      const others = before.some(({ key }) => key === question.key);
      asked.set(id, others ? before.map((one) => (one.key === question.key ? question : one)) : [...before, question]);
    }
    sheet.redraw();
  };

  function important(lines: readonly CallLine[]) {
    // The view below goes through all lines and skips the unmarked ones, because filtering first
    // would shift the indexes that `lead` needs.
    const count = lines.filter(isKey).length;
    return html`
      <section>
        <h3 class="cap">${tr('Важное')}${count ? ` · ${count}` : ''}</h3>
        ${lines.map((line, index) =>
          isKey(line)
            ? html`<button class="talk" data-tip=${tr('Показать в разговоре')} @click=${() => lead(index)}>${talk(line)}</button>`
            : nothing,
        )}
        ${
          count
            ? nothing
            : html`<p class="dim">${tr('Важного не нашлось. Murvo сам отмечает время и даты, суммы, сроки, просьбы и контакты — в этом звонке их не было.')}</p>`
        }
      </section>`;
  }

  /** Only the parts in sight are set; line by line that would cost more than it saves. */
  function partsOf(lines: readonly CallLine[]) {
    // Rows are numbered before they are cut into blocks, so the numbers run on through the talk:
    // 120 lines give rows 0 to 49, 50 to 99 and 100 to 119.
    const rows = lines.map((line, index) => html`<article class="talk" data-line=${index}>${talk(line)}</article>`);
    return Array.from({ length: Math.ceil(rows.length / PART) }, (_, part) =>
      rows.slice(part * PART, (part + 1) * PART),
    );
  }

  function body(record: CallRecord) {
    // A new array at each drawing, so the guard below is given `record.lines` instead. That one
    // stays the same when a summary or a saved question comes in, and the talk is not built again
    // for it.
    const lines = said(record);
    // Bound to this call's id, so an answer that comes after another call was opened still lands
    // with its own.
    const put = putFor(record.id);
    return html`
      ${summaryView(record, lines)} ${asking.askBar(record.id, KEPT_QUESTIONS, put)}
      ${questions(record).map((question) => asking.qaView(question, put))}
      ${guard([record.lines, u2.lang()], () => [
        important(lines),
        html`
          <section>
            <h3 class="cap">${tr('Весь разговор')}</h3>
            ${partsOf(lines).map((part) => html`<div class="talks">${part}</div>`)}
          </section>`,
      ])}`;
  }

  function title(): string {
    const day = u2.dayOf(call?.started);
    const time = u2.hm(call?.started);
    return time ? `${day}, ${time}` : day;
  }
  function about(record: CallRecord): string {
    // Counted among the lines with text, so the number agrees with the heading of the important
    // part.
    const count = said(record).filter(isKey).length;
    return [lenOf(record.seconds), langPair(record), count ? keysWord(count) : ''].filter(Boolean).join(' · ');
  }

  const sheet = u2.makeSheet({
    id: 'calls-hist',
    classes: 'is-call',
    title,
    about: () => (call ? about(call) : ''),
    actions() {
      // Held for the buttons, which act on the call they were drawn for even if `call` changes
      // while a click is being handled.
      const record = call;
      if (!record) return nothing;
      return html`
        <button class="btn is-sm is-quiet" data-act="copy" @click=${() => copy(record)}>${ic('copy', 'sm')}${tr('Копировать')}</button>
        <button class="btn is-sm is-quiet" data-act="delete" @click=${() => remove(record)}>${ic('trash', 'sm')}${tr('Удалить')}</button>`;
    },
    // Another call is another page: nothing typed for the one before goes along.
    view: () => html`<div class="sheet-body">${call ? keyed(call.id, body(call)) : nothing}</div>`,
  });

  return { open, setSummary };
}
