/*
 * Draws the live half of the calls screen: the running talk with the person's questions in it, the
 * buttons above it and the box to ask in. The words and questions are held by `lines`; kept here
 * are only the filter for important lines and the follower of the list's end. A question goes
 * through `put` into `lines`, and the redraw reads it back as one of the items. Rows are guarded,
 * so one that did not change is not built again.
 */
import { html, nothing } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { ref } from 'lit-html/directives/ref.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { createTail } from '../../../kit/tail';
import type { U2 } from '../../u2';
import { type createAsking, LIVE_QUESTIONS, type Question } from './asking';
import { type createLines, type FeedItem, isImportant, isLine, type ScreenLine } from './lines';
import { assistantWords, positionLabel, reasonsOf } from './marks';
import type { CallsState } from './state';

export interface FeedPorts {
  state: CallsState;
  lines: ReturnType<typeof createLines>;
  asking: ReturnType<typeof createAsking>;
  redraw(): void;
  /** The person wants nothing of it any more. */
  cleared(): void;
}

/** What is said in the call, line by line, with the person's questions between. */
export function createFeed(u2: U2, { state, lines, asking, redraw, cleared }: FeedPorts) {
  const { ic, toast, tr } = u2;
  const tail = createTail();
  let isKeyOnly = false;

  // Takes a question both when it is asked and when it changes later. The end is asked for only
  // while it waits, so an answer does not send the reader down once more.
  function put(question: Question) {
    lines.question(question);
    redraw();
    if (question.wait) tail.toEnd();
  }

  function lineView(line: ScreenLine) {
    const isKey = isImportant(line);
    const why = [isKey ? reasonsOf(u2, line) : '', line.fixed ? tr('исправлено') : ''].filter(Boolean).join(' · ');
    const classes = [isKey && 'is-key', line.draft && 'is-draft', line.me && 'is-me'].filter(Boolean).join(' ');
    return html`
      <article class="ln ${classes}">
        <span class="at num">
          ${line.me ? tr('Вы') : positionLabel(line.at)}${isKey ? ic('star', 'sm') : nothing}${line.draft ? html`<i class="dot is-live"></i>` : nothing}
        </span>
        <div>
          <p class="lead" dir="auto">${line.trans || line.text}</p>
          ${line.trans ? html`<p class="own" dir="auto">${line.text}</p>` : nothing}
          ${assistantWords(u2, line.ai)} ${why ? html`<p class="why">${why}</p>` : nothing}
        </div>
      </article>`;
  }

  /** Each item with whether another call begins with it. */
  function withBreaks(items: readonly FeedItem[]): [item: FeedItem, isNewCall: boolean][] {
    // The session of the last line seen. Questions are passed over without touching it, and the
    // first line has nothing to differ from: lines of sessions 1 and 2 with a question between
    // give one break, on the second line.
    let before: number | undefined;
    return items.map((item) => {
      if (!isLine(item)) return [item, false];
      const isNewCall = before !== undefined && before !== item.session;
      before = item.session;
      return [item, isNewCall];
    });
  }

  // The guard compares the item by reference, so a line or question that changes has to come as a
  // new object; one altered in place would keep its old row. The language is among the keys
  // because the row holds translated words.
  const itemView = ([item, isNewCall]: [FeedItem, boolean]) =>
    guard([item, isNewCall, u2.lang()], () => [
      isNewCall ? html`<p class="cap new-call">${tr('Новый звонок')}</p>` : nothing,
      isLine(item) ? lineView(item) : asking.qaView(item, put),
    ]);

  async function copy() {
    // One row for each final line: the translation, or what was said where there is none. The
    // empty array makes `flatMap` leave out a line that has neither.
    const text = lines.finals().flatMap(({ trans, text: said }) => trans || said || []);
    if (!text.length) return;
    if (await u2.copyText(text.join('\n'))) toast(tr('Скопировано'));
    else toast(tr('Не удалось скопировать'), null, 'err');
  }
  function turnKeyOnly() {
    isKeyOnly = !isKeyOnly;
    // Only a hint: the filter is turned on all the same, and lines marked later will show in it.
    if (isKeyOnly && !lines.hasImportant()) {
      toast(tr('Пока ничего важного: время, суммы, сроки и просьбы отметятся сами'));
    }
    redraw();
  }
  function clear() {
    // The lines go first, because `cleared` makes the screen choose its tab anew, and that choice
    // looks at whether items are left.
    lines.clear();
    cleared();
    redraw();
  }

  function emptyText(): string {
    if (state.isOn()) return tr('Тишина. Как только в звонке заговорят, слова появятся здесь.');
    return state.settings().privateByDefault
      ? tr('Нажмите «Слушать звонок» — здесь пойдёт перевод и то, что сказали.')
      : tr(
          'Нажмите «Слушать звонок» — здесь пойдёт перевод и то, что сказали. Каждый звонок сохранится в «Истории звонков».',
        );
  }

  return {
    toEnd: tail.toEnd,

    tools() {
      const hasFinal = lines.hasFinal();
      // Said only when there is a final line, private mode is off and the status does not report
      // the call as unsaved. With no status yet, the call counts as kept.
      const isKept = hasFinal && !state.settings().privateByDefault && !state.status()?.unsaved;
      const kept = tr(state.isOn() ? 'сохраняется' : 'звонок сохранён в истории');
      return html`
        ${isKept ? html`<span class="said-so is-kept" data-tip=${kept}>${ic('check', 'sm')}<span class="cut">${kept}</span></span>` : nothing}
        ${
          lines.hasLines()
            ? html`
              <span class="tools">
                <button class="btn is-sm ${isKeyOnly ? 'is-set' : 'is-quiet'}" data-act="key" data-tip=${tr('Только важное')}
                  aria-label=${tr('Только важное')} aria-pressed=${isKeyOnly} @click=${turnKeyOnly}>${ic('star', 'sm')}<span class="wide">${tr('Важное')}</span></button>
                <button class="btn is-sm is-quiet" data-act="copy" data-tip=${tr('Копировать')} aria-label=${tr('Копировать')}
                  ?disabled=${!hasFinal} @click=${copy}>${ic('copy', 'sm')}<span class="wide">${tr('Копировать')}</span></button>
                <button class="btn is-sm is-quiet" data-act="clear" @click=${clear}>${tr('Очистить')}</button>
              </span>`
            : nothing
        }`;
    },

    feedView(isShown: boolean) {
      // Read once for the whole view. The guard around the list compares this array by reference,
      // so the rows are gone through again only when `items()` gives another array or the language
      // changes.
      const items = lines.items();
      return html`
        <div class="feed-live" ?hidden=${!isShown}>
          <div id="calls-lines" class="lines tail ${isKeyOnly ? 'is-key-only' : ''}" tabindex="0" role="log" aria-label=${tr('Что говорят')}
            ?hidden=${items.length === 0} ${ref(tail.follow)} @scroll=${tail.scrolled}>
            <div>${guard([items, u2.lang()], () => repeat(withBreaks(items), ([{ key }]) => key, itemView))}</div>
          </div>
          ${items.length === 0 ? html`<div class="empty"><p>${emptyText()}</p></div>` : nothing}
          ${asking.askBar('', LIVE_QUESTIONS, put)}
        </div>`;
    },
  };
}
