import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { HistoryEntry } from '../../shared/journal';
import type { NotePatch, NoteRecord } from '../../shared/notes';
import type { WritingProfile } from '../../shared/words';
import { ask } from '../kit/ask';
import { createDictionary, type DictionaryPorts } from './dictionary';
import { createJournal, type JournalPorts } from './journal';
import { createNotes, type NotesPorts } from './notes';
import { createProfile, type ProfilePorts } from './profile';
import { bridge, keptNowhere, REFUSED } from './testing';

const SEEDS = Array.from({ length: 20 }, (_, seed) => seed + 1);
const STEPS = 150;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The same seed always gives the same run. */
function chance(seed: number) {
  let state = seed * 2_654_435_761;
  const random = () => {
    state = (Math.imul(state ^ (state >>> 15), state | 1) + 0x6d2b79f5) | 0;
    return ((state ^ (state >>> 14)) >>> 0) / 2 ** 32;
  };
  return { random, pick: <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item };
}

/** Requests overtake each other on the way there and back; some are refused, some never arrive. */
function weakNetwork(random: () => number) {
  const network = {
    isWeak: true,
    pause: () => new Promise((resolve) => setTimeout(resolve, network.isWeak ? random() * 3000 : 1)),
    does:
      <Args extends unknown[], Reply>(work: (...args: Args) => Reply) =>
      async (...args: Args) => {
        const sent = structuredClone(args);
        await network.pause();
        const luck = network.isWeak ? random() : 1;
        if (luck < 0.15) return REFUSED;
        if (luck < 0.25) return null;
        const reply = structuredClone(work(...sent));
        await network.pause();
        return reply;
      },
  };
  return network;
}

/** Runs the steps with the time in between, and checks after each that the person sees what they should. */
async function run(random: () => number, actions: readonly (() => unknown)[], check: (step: number) => void) {
  for (let step = 0; step < STEPS; step++) {
    actions[Math.floor(random() * actions.length)]?.();
    check(step);
    await vi.advanceTimersByTimeAsync(random() * 1200);
    check(step);
  }
}

it.each(SEEDS)('loses no typed text in the notes (%i)', async (seed) => {
  const { random, pick } = chance(seed);
  const network = weakNetwork(random);
  const newNote = (id: string): NoteRecord => ({
    id,
    title: '',
    body: id,
    pinned: false,
    created_at: '',
    updated_at: '',
  });
  let stored = ['a', 'b', 'c', 'd'].map(newNote);
  let made = 0;
  const notes = createNotes({
    api: bridge<NotesPorts['api']>({
      notesList: network.does(() => ({ ok: true, body: { notes: stored } })),
      noteUpdate: network.does((id: string, patch: NotePatch) => {
        stored = stored.map((note) => (note.id === id ? { ...note, ...patch } : note));
        return { ok: true, body: {} };
      }),
      noteDelete: network.does((id: string) => {
        stored = stored.filter((note) => note.id !== id);
        return { ok: true, body: {} };
      }),
      noteCreate: network.does(() => {
        const note = newNote(`n${made++}`);
        stored = [note, ...stored];
        return { ok: true, body: note };
      }),
    }),
    ask,
    email: () => '',
    storage: { getItem: () => null, setItem() {} },
  });
  const typed = new Map<string, string>();
  const leaving = new Set<string>();
  const gone = new Set<string>();
  let letters = '';

  const type = () => {
    const note = pick(notes.notes());
    if (!note) return;
    letters += pick([...'abc ']);
    typed.set(note.id, letters);
    notes.editNote(note.id, { title: note.title, body: letters });
  };
  const actions = [
    type,
    type,
    type,
    type,
    notes.loadNotes,
    () => notes.flushNote(),
    () => notes.notes()[0] && notes.noteTogglePin(pick(notes.notes()).id),
    () => notes.createNote(''),
    async () => {
      const { id } = pick(notes.notes()) ?? {};
      if (!id || random() < 0.7) return;
      leaving.add(id);
      const { ok } = await notes.noteDelete(id);
      leaving.delete(id);
      if (ok) gone.add(id);
    },
  ];
  const stands = () => [...typed].filter(([id]) => !gone.has(id) && !leaving.has(id));
  const seen = (id: string) => notes.find(id)?.body;
  await run(random, actions, () => {
    expect(stands().map(([id]) => [id, seen(id)])).toEqual(stands());
    expect([...gone, ...leaving].map(seen).filter(Boolean)).toEqual([]);
  });

  network.isWeak = false;
  await vi.advanceTimersByTimeAsync(30_000);
  await Promise.all([notes.loadNotes(), vi.advanceTimersByTimeAsync(100)]);
  expect(stored.filter(({ id }) => typed.has(id)).map(({ id, body }) => [id, body])).toEqual(
    stored.filter(({ id }) => typed.has(id)).map(({ id }) => [id, typed.get(id)]),
  );
  expect(stored.map(({ id }) => id).sort()).toEqual(
    notes
      .notes()
      .map(({ id }) => id)
      .sort(),
  );
});

it.each(SEEDS)('loses no correction in the journal, and brings no deleted entry back (%i)', async (seed) => {
  const { random, pick } = chance(seed);
  const network = weakNetwork(random);
  let stored = ['a', 'b', 'c', 'd', 'e', 'f'].map(
    (id): HistoryEntry => ({ id, final_text: id, raw_text: 'said', created_at: '' }),
  );
  const journal = createJournal({
    ...keptNowhere,
    api: bridge<JournalPorts['api']>({
      history: network.does(() => ({ ok: true, items: stored.slice(0, 4) })),
      historyMany: network.does(() => ({ ok: true, items: stored })),
      searchHistory: network.does(() => ({ ok: true, results: stored.slice(2) })),
      editHistory: network.does((id: string, final_text: string) => {
        stored = stored.map((entry) => (entry.id === id ? { ...entry, final_text } : entry));
        return { ok: true };
      }),
      deleteHistoryItem: network.does((id: string) => {
        stored = stored.filter((entry) => entry.id !== id);
        return { ok: true };
      }),
    }),
    ask,
    pins: { pinnedIds: () => [], savePins: () => {} },
  });
  const typed = new Map<string, string>();
  const gone = new Set<string>();
  const all = () =>
    [journal.historyItems(), journal.fullHist(), journal.historySearchHits()].flatMap((list) => list ?? []);
  const type = () => {
    const entry = pick(all());
    if (!entry) return;
    const text = journal.textOf(entry) + pick([...'abc ']);
    typed.set(entry.id, text);
    journal.editText(entry.id, text);
  };
  const save = (id: string) => journal.saveHistoryEdit(id, typed.get(id) ?? '');
  const actions = [
    type,
    type,
    type,
    journal.loadHistory,
    journal.loadFull,
    () => journal.setHistoryQuery(pick(['', 'a', 'b'])),
    () => typed.size > 0 && save(pick([...typed.keys()])),
    () => typed.size > 0 && save(pick([...typed.keys()])),
    async () => {
      const entry = pick(all());
      if (!entry || random() < 0.8) return;
      const { ok } = await journal.deleteHistoryItem(entry.id);
      if (ok) gone.add(entry.id);
    },
  ];
  const edited = () => all().filter(({ id }) => typed.has(id));
  await run(random, actions, () => {
    expect(edited().map(journal.textOf)).toEqual(edited().map(({ id }) => typed.get(id)));
    expect(all().filter(({ id }) => gone.has(id))).toEqual([]);
  });

  network.isWeak = false;
  await vi.advanceTimersByTimeAsync(10_000);
  for (const id of typed.keys()) save(id);
  await vi.advanceTimersByTimeAsync(1000);
  const kept = stored.filter(({ id }) => typed.has(id));
  expect(kept.map(({ final_text }) => final_text)).toEqual(kept.map(({ id }) => typed.get(id)));
  expect(kept.map(({ id }) => journal.unsavedText(id)).filter(Boolean)).toEqual([]);
});

it.each(SEEDS)('neither brings a word back nor takes one that was not refused (%i)', async (seed) => {
  const { random, pick } = chance(seed);
  const network = weakNetwork(random);
  const first = ['Ada', 'Berlin', 'Cyrus'];
  let terms = first;
  let profile: WritingProfile = { about: '', banned_words: [] };
  const dictionary = createDictionary({
    api: bridge<DictionaryPorts['api']>({
      getDictionary: network.does(() => ({ ok: true, terms })),
      saveDictionary: network.does((next: string[]) => {
        terms = next;
        return { ok: true, terms };
      }),
      dictionaryAdd: network.does((word: string) => {
        const added = !terms.includes(word);
        if (added) terms = [...terms, word];
        return { ok: true, terms, added };
      }),
    }),
    ask,
  });
  const me = createProfile({
    ...keptNowhere,
    api: bridge<ProfilePorts['api']>({
      getWritingProfile: network.does(() => ({ ok: true, body: profile })),
      saveWritingProfile: network.does((patch: Partial<WritingProfile>) => {
        profile = { ...profile, ...patch };
        return { ok: true, body: profile };
      }),
    }),
    ask,
  });
  dictionary.restore(first);

  /** Every change of a word that was not refused, in order. */
  let changes: { word: string; isIn: boolean }[] = first.map((word) => ({ word, isIn: true }));
  const words = [...first, 'Delhi', 'Emma', 'Faro'];
  const isWanted = (word: string) => changes.findLast((change) => change.word === word)?.isIn ?? false;
  async function change(word: string, isIn: boolean, work: () => Promise<{ ok: boolean }>) {
    const mine = { word, isIn };
    changes = [...changes, mine];
    if (!(await work()).ok) changes = changes.filter((other) => other !== mine);
  }
  let about = '';
  const actions = [
    () => {
      const word = pick(words);
      if (isWanted(word)) change(word, false, () => dictionary.removeTerm(word));
      else change(word, true, () => dictionary.addTerm(word));
    },
    dictionary.loadDictionary,
    me.loadProfile,
    () => me.addBannedWords([pick(words)]),
    me.saveAbout,
    () => {
      about += pick([...'abc ']);
      me.editAbout(about);
    },
  ];
  await run(random, actions, () => {
    expect(words.filter((word) => dictionary.dictionaryTerms().includes(word))).toEqual(words.filter(isWanted));
    expect(me.about()).toBe(about);
  });

  network.isWeak = false;
  await vi.advanceTimersByTimeAsync(300_000);
  me.saveAbout();
  await vi.advanceTimersByTimeAsync(1000);
  expect([[...terms].sort(), profile.about]).toEqual([words.filter(isWanted).sort(), about]);
});
