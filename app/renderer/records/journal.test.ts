import { expect, it, vi } from 'vitest';
import type { HistoryEntry } from '../../shared/journal';
import { ask } from '../kit/ask';
import { createJournal, type JournalPorts } from './journal';
import { answeredLater, bridge, keptNowhere, REFUSED } from './testing';

const entry = (id: string, final_text = id, more: Partial<HistoryEntry> = {}): HistoryEntry => ({
  id,
  final_text,
  raw_text: '',
  created_at: '',
  ...more,
});
const list = (...items: HistoryEntry[]) => ({ ok: true, items });

function newJournal(api: object, pinned: readonly string[] = []) {
  let pins = pinned;
  const journal = createJournal({
    ...keptNowhere,
    api: bridge<JournalPorts['api']>(api),
    ask,
    pins: {
      pinnedIds: () => pins,
      savePins(ids) {
        pins = ids;
      },
    },
  });
  const texts = (items: readonly HistoryEntry[] | null) => items?.map((item) => journal.textOf(item));
  return { journal, texts, pins: () => pins };
}

it('reads the dictations when the service is back, and not again once they are there', async () => {
  let isAway = true;
  const history = vi.fn(async () => (isAway ? REFUSED : list()));
  const { journal } = newJournal({ history });
  await journal.loadOnce();
  isAway = false;
  await Promise.all([journal.loadOnce(), journal.loadOnce()]);
  await journal.loadOnce();
  expect(history).toHaveBeenCalledTimes(2);
});

it('keeps a deletion and a correction over lists that were asked for before, in every list that holds the entry', async () => {
  const history = answeredLater<object>();
  const { journal, texts } = newJournal({
    history: history.method,
    historyMany: async () => list(entry('a'), entry('b'), entry('old')),
    searchHistory: async () => ({ ok: true, results: [entry('b'), entry('a')] }),
    editHistory: async () => ({ ok: true }),
    deleteHistoryItem: async () => ({ ok: true }),
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  journal.loadHistory();
  await journal.loadFull();
  journal.setHistoryQuery('a');
  await vi.runAllTimersAsync();
  vi.useRealTimers();

  journal.editText('B', 'better');
  await journal.saveHistoryEdit('b', 'better');
  await journal.deleteHistoryItem('a');
  await history.answer(0, list(entry('a'), entry('b')));
  expect([journal.historyItems(), journal.fullHist(), journal.historySearchHits()].map(texts)).toEqual([
    ['better'],
    ['better', 'old'],
    ['better'],
  ]);

  // What is asked for afterwards knows better: the text was changed on another device.
  journal.loadHistory();
  await history.answer(1, list(entry('b', 'changed elsewhere')));
  expect(texts(journal.historyItems())).toEqual(['changed elsewhere']);
});

it('brings a refused deletion back to its place, and no other', async () => {
  const deletion = answeredLater<object>();
  const { journal, texts, pins } = newJournal(
    { history: async () => list(entry('a'), entry('b'), entry('c')), deleteHistoryItem: deletion.method },
    ['a', 'x'],
  );
  await journal.loadHistory();
  journal.deleteHistoryItem('a');
  journal.deleteHistoryItem('b');
  expect(texts(journal.historyItems())).toEqual(['c']);
  await deletion.answer(1, { ok: true });
  await deletion.answer(0, REFUSED);
  expect(texts(journal.historyItems())).toEqual(['a', 'c']);
  expect(pins()).toEqual(['x']);
});

it('never takes typed text away: neither a save, a refusal nor a rewrite that comes late', async () => {
  const saving = answeredLater<object>();
  const rewriting = answeredLater<object>();
  const said = entry('a', 'saved', { raw_text: 'said' });
  const { journal } = newJournal({
    history: async () => list(said),
    editHistory: saving.method,
    restyle: rewriting.method,
  });
  await journal.loadHistory();
  const outcome = journal.restyleHistoryItem(said, {});
  journal.editText('a', 'one');
  journal.saveHistoryEdit('a', 'one');
  journal.editText('a', 'one two');
  await saving.answer(0, { ok: true });
  expect([journal.unsavedText('a'), journal.historyItems()[0]?.final_text]).toEqual(['one two', 'one']);

  journal.saveHistoryEdit('a', 'one two');
  await saving.answer(1, REFUSED);
  await rewriting.answer(0, { ok: true, text: 'rewritten' });
  expect([await outcome, journal.unsavedText('a')]).toEqual([{ outcome: 'typed' }, 'one two']);

  journal.saveHistoryEdit('a', 'one two');
  await saving.answer(2, { ok: true });
  expect(journal.unsavedText('a')).toBeUndefined();
  journal.editText('a', 'one two');
  expect(journal.unsavedText('a')).toBeUndefined();
});
