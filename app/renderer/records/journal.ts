import type { MurvoBridge } from '../../shared/channels';
import type { HistoryEntry } from '../../shared/journal';
import type { RestyleRequest } from '../../shared/words';
import { createAnnouncer } from '../kit/announcer';
import { type Ask, NO_ANSWER } from './asking';
import type { KeptHerePorts } from './kept-here';
import { createLists } from './lists';
import { createTurns } from './turns';
import { createUnsent } from './unsent';

export interface JournalPorts extends KeptHerePorts {
  api: Pick<
    MurvoBridge,
    'history' | 'historyMany' | 'searchHistory' | 'editHistory' | 'deleteHistoryItem' | 'clearHistory' | 'restyle'
  >;
  ask: Ask;
  /** Which entries stand in front is a setting of this computer. */
  pins: { pinnedIds(): readonly string[]; savePins(ids: readonly string[]): void };
}

export type Journal = ReturnType<typeof createJournal>;

/** "written": the new text waits to be saved. "typed": the person wrote on meanwhile, and that text stays. */
export type RewriteOutcome = 'written' | 'typed' | 'nothing said' | 'failed';

export type HistoryLang = 'all' | 'hy' | 'en' | 'ru';

const SEARCH_AFTER_MS = 350;
const FULL_READ = 1000;

/** A dictation's answer has the id without dashes, the journal with them. */
export const hid = (id: string | null | undefined) => (id ?? '').replaceAll('-', '').toLowerCase();

/**
 * What was dictated, the newest first.
 *
 * On arriving at a screen: `loadHistory()`, and `loadFull()` while a filter looks for older entries too; what is there already is
 * drawn meanwhile, and again at each `onChange`. The screen shows `source(…)` narrowed by `matches`, and an entry's text as
 * `textOf(entry)`. Typed text goes to `editText` at once and is kept until `saveHistoryEdit` has it at the service, whatever is
 * read, opened or refused in between; typing tells nobody, so whoever typed draws. A deletion shows at once in every list and is
 * undone by itself when it is refused.
 */
export function createJournal({ api, ask, pins, ...ports }: JournalPorts) {
  const lists = createLists<HistoryEntry>();
  const quick = lists.createList();
  const full = lists.createList();
  const hits = lists.createList();
  const inTurn = createTurns();
  const changed = createAnnouncer('journal');

  let readAt = 0;
  let reading: Promise<unknown> | null = null;
  let fullReadAt = 0;
  let fullLoading: Promise<void> | null = null;
  let historyQuery = '';
  let historyLang: HistoryLang = 'all';
  let searchTimer: ReturnType<typeof setTimeout> | undefined;
  /** By `hid`: what was typed or rewritten and not saved yet. */
  const unsaved = createUnsent<Readonly<Record<string, string>>>('corrections', {}, ports);
  const typedAt = new Map<string, number>();
  let saves = 0;
  const corrected = createAnnouncer<[id: string]>('a corrected dictation');

  const historyItems = () => quick.items() ?? [];
  const is = (id: string) => (entry: HistoryEntry) => hid(entry.id) === hid(id);
  const savedText = (entry: HistoryEntry) => entry.final_text || entry.raw_text || '';
  const textOf = (entry: HistoryEntry) => unsaved.value()[hid(entry.id)] ?? savedText(entry);
  const find = (id: string): HistoryEntry | undefined =>
    [hits, quick, full].flatMap((list) => list.items()?.find(is(id)) ?? [])[0];

  const keep = (id: string, text: string) => unsaved.type({ ...unsaved.value(), [hid(id)]: text });
  function drop(id: string) {
    const { [hid(id)]: dropped, ...others } = unsaved.value();
    if (dropped !== undefined) unsaved.type(others);
  }

  async function loadHistory(): Promise<Awaited<ReturnType<MurvoBridge['history']>>> {
    const asked = lists.now();
    const answering = ask(() => api.history());
    reading = answering;
    const answer = await answering;
    if (reading === answering) reading = null;
    if (answer?.ok && quick.take(answer.items ?? [], asked)) {
      readAt = Date.now();
      changed.tell();
    }
    return answer ?? { ...NO_ANSWER, items: [] };
  }

  async function readFull() {
    const asked = lists.now();
    const answer = await ask(() => api.historyMany(FULL_READ));
    fullLoading = null;
    if (!answer?.ok) return;
    // A journal that was emptied elsewhere leaves only the short list to show.
    full.take(answer.items?.length ? answer.items : null, asked);
    fullReadAt = Date.now();
    changed.tell();
  }

  async function search() {
    const asked = lists.now();
    const answer = await ask(() => api.searchHistory(historyQuery, historyLang));
    if (answer?.ok && hits.take(answer.results ?? [], asked)) changed.tell();
  }

  /** Until the service has answered for the new words, those entries match that are here. */
  function scheduleHistorySearch() {
    clearTimeout(searchTimer);
    hits.take(null, lists.now());
    if (historyQuery) searchTimer = setTimeout(search, SEARCH_AFTER_MS);
    changed.tell();
  }

  const isPinned = (id: string) => pins.pinnedIds().includes(id);

  return {
    /** The last 50; the service's search and the full read know older ones. */
    historyItems,
    /** When they were read; 0 for never. */
    readAt: () => readAt,
    onChange: changed.hear,
    loadHistory,
    /** Reads them unless that was done, for places that open with what is there. */
    async loadOnce(): Promise<void> {
      if (readAt === 0) await (reading ?? loadHistory());
    },

    /** Up to 1000 entries; null while they were not read. */
    fullHist: full.items,
    /** A read that is younger serves as well. */
    loadFull(youngerThanMs = 0): Promise<void> {
      if (!fullLoading && Date.now() - fullReadAt < youngerThanMs) return Promise.resolve();
      fullLoading ??= readFull();
      return fullLoading;
    },

    historyQuery: () => historyQuery,
    historyLang: () => historyLang,
    /** What the service found for the words of now; null until it has answered. */
    historySearchHits: hits.items,
    setHistoryQuery(text: string) {
      // A blank at the end looks for nothing else, and what was found may stay.
      if (text.trim() === historyQuery) return;
      historyQuery = text.trim();
      scheduleHistorySearch();
    },
    setHistoryLang(lang: HistoryLang) {
      historyLang = lang;
      scheduleHistorySearch();
    },
    /** The list to draw from: what was found, else everything there is when a filter looks for older entries too. */
    source: (isFiltered = false): readonly HistoryEntry[] =>
      (historyQuery && hits.items()) || (isFiltered && full.items()) || historyItems(),
    matches: (entry: HistoryEntry) =>
      `${textOf(entry)} ${entry.raw_text ?? ''}`.toLowerCase().includes(historyQuery.toLowerCase()),
    /** In whichever list holds it; the id may come from a dictation's answer. */
    find,

    isPinned,
    togglePin(id: string) {
      const before = pins.pinnedIds();
      pins.savePins(isPinned(id) ? before.filter((other) => other !== id) : [...before, id]);
    },
    /** Pins may be changed elsewhere. */
    pinsChanged: changed.tell,

    textOf,
    /** None when what stands there is what the service has. An empty text is an edit too. */
    unsavedText(id: string): string | undefined {
      const text = unsaved.value()[hid(id)];
      const entry = find(id);
      return entry && savedText(entry) === text ? undefined : text;
    },
    editText(id: string, text: string) {
      typedAt.set(hid(id), lists.now());
      const entry = find(id);
      // A save on its way will put another text there.
      if (saves === 0 && entry && savedText(entry) === text) drop(id);
      else keep(id, text);
    },
    /** What the service has stands there again. */
    dropEdit: drop,

    /** The service learns from it. What was typed while it was on its way waits for a save of its own. */
    saveHistoryEdit(id: string, text: string): ReturnType<MurvoBridge['editHistory']> {
      saves++;
      return inTurn(hid(id), async () => {
        const answer = await ask(() => api.editHistory(id, text));
        saves--;
        if (!answer?.ok) return answer ?? NO_ANSWER;
        const isThis = is(id);
        const put = (entry: HistoryEntry) => (isThis(entry) ? { ...entry, final_text: text } : entry);
        lists.change(`text ${hid(id)}`, (items) => items.map(put)).done();
        corrected.tell(id);
        if (unsaved.value()[hid(id)] === text) drop(id);
        changed.tell();
        return answer;
      });
    },

    /** The service has another text of it. */
    onCorrected: corrected.hear,

    /** Writes what was said once more; always from the spoken words, never from what was made of them. */
    async restyleHistoryItem(
      entry: HistoryEntry,
      choices: Omit<RestyleRequest, 'text'>,
    ): Promise<{ outcome: RewriteOutcome; roleApplied?: boolean | null }> {
      const text = (entry.raw_text ?? '').trim();
      if (!text) return { outcome: 'nothing said' };
      const asked = lists.now();
      const sourceLanguage = entry.source_lang || choices.sourceLanguage;
      const answer = await ask(() => api.restyle({ ...choices, text, sourceLanguage }));
      const written = answer?.ok ? answer.text.trim() : '';
      const roleApplied = answer?.ok ? answer.roleApplied : null;
      if (!written) return { outcome: 'failed', roleApplied };
      if ((typedAt.get(hid(entry.id)) ?? 0) > asked) return { outcome: 'typed', roleApplied };
      keep(entry.id, written);
      changed.tell();
      return { outcome: 'written', roleApplied };
    },

    /** Its pin goes for good. */
    async deleteHistoryItem(id: string): ReturnType<MurvoBridge['deleteHistoryItem']> {
      const isThis = is(id);
      const deletion = lists.change(`gone ${hid(id)}`, (items) => items.filter((entry) => !isThis(entry)));
      if (isPinned(id)) pins.savePins(pins.pinnedIds().filter((other) => other !== id));
      changed.tell();
      const answer = await inTurn(hid(id), () => ask(() => api.deleteHistoryItem(id)));
      if (answer?.ok) {
        drop(id);
        deletion.done();
      } else deletion.takeBack();
      changed.tell();
      return answer ?? NO_ANSWER;
    },

    async clearHistory(): ReturnType<MurvoBridge['clearHistory']> {
      const answer = await ask(() => api.clearHistory());
      if (!answer?.ok) return answer ?? NO_ANSWER;
      unsaved.type({});
      lists.change('all gone', () => []).done();
      hits.take(null, lists.now());
      pins.savePins([]);
      changed.tell();
      return answer;
    },
  };
}
