/*
 * Lists the journal's entries with search, a language filter, pins and deletion, and sets the
 * chosen entry's detail beside them. Entering the history panel starts a load, and leaving it
 * normally closes the detail. Entries, query, filter and pins are held by the journal, whose
 * change signal is wired to `redraw`; handlers such as the pin button and the search box therefore
 * just call the journal and draw nothing themselves.
 */
import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { HistoryEntry } from '../../shared/journal';
import { fillText } from '../kit/i18n';
import { translatedTo } from '../kit/languages';
import { dayBucket, historyTime } from '../panels/times';
import type { HistoryLang } from '../records/journal';
import { createHistoryDetail } from './history-detail';
import { chipsView, icon, type Sheet, when } from './sheet';

/** From here on the list and an entry have room side by side. */
const TWO_COLUMNS = 900;
const LANGUAGES: readonly HistoryLang[] = ['all', 'hy', 'en', 'ru'];

/** The latest dictations, and one of them in full. */
export function createHistoryPanel(sheet: Sheet) {
  const { engine, text, redraw } = sheet;
  const { journal } = engine.records;
  const detail = createHistoryDetail(sheet);
  let hasFailed = false;
  /** As it was typed, blanks included. */
  let searched = '';

  async function load() {
    const { ok } = await journal.loadHistory();
    hasFailed = !ok;
    const [newest] = journal.historyItems();
    // The newest entry is opened unasked just when no other is open, there is room, and the
    // history tab is still the current one, which may have changed during the load. A width of
    // exactly 900 does not count as room.
    if (newest && !detail.item() && innerWidth > TWO_COLUMNS && engine.panels.currentTab() === 'history')
      detail.open(newest);
    redraw();
  }

  async function remove({ id }: HistoryEntry) {
    // Closed before the deletion is sent, so the detail does not show an entry on its way out. It
    // stays closed even if the deletion then fails.
    if (detail.item()?.id === id) detail.close();
    const answer = await journal.deleteHistoryItem(id);
    if (!answer.ok && answer.status !== 401) engine.showNotice(text('historyDeleteFailed'), true);
  }

  async function clear() {
    const question = {
      title: text('historyClearAllTitle'),
      body: text('historyClearAllBody'),
      confirm: text('historyClearAllConfirm'),
    };
    if (!(await engine.murvoConfirm(question))) return;
    const answer = await journal.clearHistory();
    if (!answer.ok && answer.status !== 401) engine.showNotice(text('historyClearFailed'), true);
  }

  const row = (entry: HistoryEntry) => {
    const { id } = entry;
    const isPinned = journal.isPinned(id);
    // An empty result here drops the language label from the row.
    const target = translatedTo(entry).toUpperCase();
    const pin = text(isPinned ? 'historyUnpin' : 'historyPin');
    return html`
      <div class="history-row ${detail.item()?.id === id ? 'is-on' : ''}">
        <button class="round is-sm ${isPinned ? 'is-lit' : ''}" title=${pin} aria-label=${pin} @click=${() => journal.togglePin(id)}>${icon('star')}</button>
        <button class="grow history-open" @click=${() => detail.open(entry)}>
          <span class="tt">${journal.textOf(entry)}</span>
          <span class="ss">
            ${historyTime(entry.created_at, engine.language)}
            ${when(target, () => html`<span class="lp">${fillText(text('historyLangPairTarget'), target)}</span>`)}
            ${when(entry.voice, () => html`· ${text('historyVoiceBadge')}`)}
          </span>
        </button>
        <button class="round is-sm" title=${text('historyDelete')} aria-label=${text('historyDelete')} @click=${() => remove(entry)}>${icon('trash')}</button>
      </div>`;
  };

  function found(): readonly HistoryEntry[] {
    // Without a query the journal's items are shown as they are. With one, null hits fall back to
    // matching those items here, while an empty array of hits is kept as a real "nothing found".
    if (!journal.historyQuery()) return journal.historyItems();
    return journal.historySearchHits() ?? journal.historyItems().filter(journal.matches);
  }

  function emptyLine(): string {
    // The order of the tests matters. A search without a match is named first, then a journal that
    // has been read and is empty; the load error and the loading line appear just while `readAt()`
    // is not above 0.
    if (journal.historyQuery()) return fillText(text('historyEmptySearch'), journal.historyQuery());
    if (journal.readAt() > 0) return text('historyEmpty');
    return text(hasFailed ? 'historyLoadError' : 'genericLoading');
  }

  function listView() {
    const entries = found();
    // Pinned entries are left out of the days, so none is listed twice. Three entries of today,
    // one of them pinned, give a pinned section of one and a today section of two. Sections
    // without rows drop out, heading included.
    const pinned = entries.filter(({ id }) => journal.isPinned(id));
    const rest = entries.filter(({ id }) => !journal.isPinned(id));
    const days = (['historySectionToday', 'historyYesterday', 'historySectionOlder'] as const).map(
      (key) => [key, rest.filter((entry) => dayBucket(entry.created_at) === key)] as const,
    );
    const sections = [['historySectionPinned', pinned] as const, ...days].filter(([, rows]) => rows.length > 0);
    if (sections.length === 0) return html`<p class="dim">${emptyLine()}</p>`;
    // Keying the rows by id lets lit keep each entry's own elements when one above it is deleted,
    // rather than rewrite them in place for another entry.
    return sections.map(([key, rows]) => html`<h2 class="cap">${text(key)}</h2>${repeat(rows, ({ id }) => id, row)}`);
  }

  function view() {
    const entry = detail.item();
    // `all` gets a worded label, the others their code in capitals, such as HY.
    const languages = LANGUAGES.map((value) => ({
      value,
      label: value === 'all' ? text('historyLangAll') : value.toUpperCase(),
    }));
    return html`
      <div class="history ${entry ? 'has-detail' : ''}">
        <section id="history-list">
          <div class="line-of">
            <label class="field grow">${icon('search')}
              <input id="history-search" placeholder=${text('historySearchHint')}
                .value=${live(searched)} @input=${(event: Event) => {
                  searched = (event.target as HTMLInputElement).value;
                  journal.setHistoryQuery(searched);
                }} />
            </label>
            ${when(
              journal.historyItems().length > 0,
              () => html`
                <button id="history-clear" class="round" title=${text('historyClearAll')} aria-label=${text('historyClearAll')} @click=${clear}>${icon('trash')}</button>`,
            )}
          </div>
          ${when(
            journal.historyQuery(),
            () =>
              html`${chipsView(languages, journal.historyLang(), (value) => journal.setHistoryLang(value as HistoryLang))}`,
          )}
          ${listView()}
        </section>
        ${entry ? detail.view(entry) : html`<p class="dim history-pick">${text('historyPick')}</p>`}
      </div>`;
  }

  engine.panels.whenEntering((panel) => void (panel === 'history' && load()));
  // Moving to `offline` is the exception: the open entry is left open.
  engine.panels.whenLeaving((panel, next) => void (panel === 'history' && next !== 'offline' && detail.close()));
  journal.onChange(redraw);

  return { view, close: detail.close };
}
