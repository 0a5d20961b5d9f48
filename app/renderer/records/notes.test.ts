import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { NoteRecord } from '../../shared/notes';
import { ask } from '../kit/ask';
import { createNotes, type NotesPorts, noteMatches, noteName } from './notes';
import { answeredLater, bridge, REFUSED } from './testing';

const note = (id: string, title = id, body = ''): NoteRecord => ({
  id,
  title,
  body,
  pinned: false,
  created_at: '',
  updated_at: '2025-01-07',
});
const list = (...notes: NoteRecord[]) => ({ ok: true, body: { notes } });
const saved = { ok: true, body: { updated_at: '2025-01-08' } };

function newNotes(api: object, stored = new Map<string, string>()) {
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  const notes = createNotes({ api: bridge<NotesPorts['api']>(api), ask, storage, email: () => 'a@b.c' });
  return { notes, titles: () => notes.notes().map(({ title }) => title) };
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

it('keeps what was typed while lists come, and sends it until the service has it', async () => {
  const reading = answeredLater<object>();
  const saving = answeredLater<object>();
  const { notes, titles } = newNotes({ notesList: reading.method, noteUpdate: saving.method });
  const complaints = vi.fn();
  notes.onSaveFailed(complaints);
  notes.loadNotes();
  reading.answer(0, list(note('a'), note('b')));
  await later();

  notes.editNote('a', { title: 'a1', body: '' });
  await later(700);
  notes.editNote('a', { title: 'a12', body: '' });
  // Read while the first text is on its way: the service answers with neither.
  notes.loadNotes();
  reading.answer(1, list(note('a'), note('b', 'changed elsewhere')));
  saving.answer(0, saved);
  await later();
  expect(titles()).toEqual(['a12', 'changed elsewhere']);

  saving.answer(1, REFUSED);
  await later(15_000);
  saving.answer(2, { ok: false, status: 401 });
  await later(15_000);
  saving.answer(3, saved);
  await later();
  expect(saving.method.mock.calls.map(([, text]) => text)).toMatchObject(
    ['a1', 'a12', 'a12', 'a12'].map((title) => ({ title })),
  );
  expect(complaints).toHaveBeenCalledTimes(1);
  expect(notes.isUnsaved('a')).toBe(false);
});

it.each([
  ['into its note', 'a', ['a typed on'], []],
  ['into its note when only an answer was lost', 'a typed', ['a typed on'], []],
  ['once', 'a typed on', ['a typed on'], []],
  ['into a note of its own when that one was changed elsewhere', 'a elsewhere', ['a elsewhere'], ['a typed on\n']],
])('brings what a quit cut off %s', async (_, standsThere, titles, made) => {
  const stored = new Map<string, string>();
  const before = newNotes({ notesList: async () => list(note('a')), noteUpdate: async () => REFUSED }, stored);
  await before.notes.loadNotes();
  before.notes.editNote('a', { title: 'a typed', body: '' });
  await before.notes.flushNote();
  before.notes.editNote('a', { title: 'a typed on', body: '' });
  vi.clearAllTimers();

  const noteCreate = vi.fn(async (_body: string) => ({ ok: true, body: { id: '' } }));
  const noteUpdate = vi.fn(async () => saved);
  const notesList = async () => list(note('a', standsThere));
  const after = newNotes({ notesList, noteUpdate, noteCreate }, stored);
  await after.notes.sendCutOff();
  await later(700);
  expect(after.titles()).toEqual(titles);
  expect(noteCreate.mock.calls.map(([body]) => body)).toEqual(made);
  expect(noteUpdate).toHaveBeenCalledTimes(['a', 'a typed'].includes(standsThere) ? 1 : 0);

  const third = newNotes({ notesList, noteUpdate, noteCreate }, stored);
  await third.notes.loadNotes();
  await later(700);
  expect(noteCreate).toHaveBeenCalledTimes(made.length);
});

it('lays no text over one that came from another device: that one becomes a note of its own', async () => {
  const notesList = vi.fn(async () => list(note('a'), note('b')));
  const noteCreate = vi.fn(async (_body: string) => ({ ok: true, body: { id: 'n' } }));
  const { notes } = newNotes({ notesList, noteCreate, noteUpdate: async () => saved });
  await notes.loadNotes();
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 5000);
  notesList.mockImplementation(async () => list(note('a', 'a', 'from the phone'), note('b')));
  // What is read now is hidden by what is typed.
  for (const id of ['a', 'b']) notes.editNote(id, { title: id, body: 'typed on' });
  await notes.loadNotes();
  await later(700);
  expect(noteCreate.mock.calls.map(([body]) => body)).toEqual(['a\nfrom the phone']);
});

it('waits with a text while the one from another device can’t be read, or saved as a note of its own', async () => {
  const notesList = vi.fn(async (): Promise<object> => list(note('a')));
  const noteCreate = vi
    .fn(async (): Promise<object> => ({ ok: true, body: { id: 'n' } }))
    .mockResolvedValueOnce(REFUSED);
  const noteUpdate = vi.fn(async () => saved);
  const { notes } = newNotes({ notesList, noteCreate, noteUpdate });
  await notes.loadNotes();
  const now = Date.now() + 5000;
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now);
  notesList.mockResolvedValue(list(note('a', 'a', 'from the phone'))).mockResolvedValueOnce(REFUSED);
  notes.editNote('a', { title: 'a', body: 'typed here' });
  await later(700);
  await later(15_000);
  const early = noteUpdate.mock.calls.length;
  await later(15_000);
  clock.mockRestore();
  expect([early, noteCreate.mock.calls.length, noteUpdate.mock.calls.length]).toEqual([0, 2, 1]);
});

it('makes one note of what came from another device, and none of what was typed here, though saves fail for minutes', async () => {
  let clock = Date.now();
  vi.spyOn(Date, 'now').mockImplementation(() => clock);
  let there = '';
  const noteCreate = vi.fn(async (_body: string) => ({ ok: true, body: { id: 'n' } }));
  const noteUpdate = vi.fn(async (_id: string, _text: object): Promise<object> => REFUSED);
  const { notes } = newNotes({ notesList: async () => list(note('a', '', there)), noteCreate, noteUpdate });
  await notes.loadNotes();
  async function typeLater(body: string) {
    clock += 61_000;
    notes.editNote('a', { title: '', body });
    await later(700);
  }
  there = 'from the phone';
  await typeLater('one');
  // The service takes this one, and its answer is lost.
  noteUpdate.mockImplementationOnce(async () => {
    there = 'one two';
    return REFUSED;
  });
  await typeLater('one two');
  await typeLater('one two three');
  expect(noteCreate.mock.calls.map(([body]) => body)).toEqual(['from the phone']);
});

it('sends nothing more of a deleted note, and brings a refused one back with its text', async () => {
  const deletion = answeredLater<object>();
  const noteUpdate = vi.fn(async () => saved);
  const { notes, titles } = newNotes({
    notesList: async () => list(note('a'), note('b'), note('c')),
    noteDelete: deletion.method,
    noteUpdate,
  });
  await notes.loadNotes();
  for (const id of ['a', 'b']) {
    notes.editNote(id, { title: `${id}!`, body: '' });
    notes.noteDelete(id);
  }
  await later(700);
  expect([titles(), noteUpdate.mock.calls]).toEqual([['c'], []]);
  deletion.answer(0, { ok: true, body: {} });
  deletion.answer(1, REFUSED);
  await later(700);
  expect(titles()).toEqual(['b!', 'c']);
  expect(noteUpdate.mock.calls).toEqual([['b', { title: 'b!', body: '' }]]);
});

it('shows a new note though the list cannot be read', async () => {
  let isDown = false;
  const { notes, titles } = newNotes({
    notesList: async () => (isDown ? REFUSED : list(note('a'))),
    noteCreate: async () => ({ ok: true, body: { id: 'n', title: 'new' } }),
  });
  await notes.loadNotes();
  isDown = true;
  expect(await notes.createNote('')).toEqual({ ok: true, id: 'n' });
  await later();
  expect(titles()).toEqual(['new', 'a']);
});

it.each([
  [{ title: ' Boats ', body: 'Two' }, 'Boats'],
  [{ title: '', body: '\n\n  First line\r\nsecond' }, 'First line'],
  [{ title: ' ', body: ' \n ' }, ''],
])('names %o "%s"', (given, name) => {
  expect(noteName(given)).toBe(name);
});

it('searches title and text as one', () => {
  const given = { title: 'Winter tyres', body: 'Shelf 31' };
  expect(['TYRES shelf', ' winter ', 'shelf winter'].map((query) => noteMatches(given, query))).toEqual([
    true,
    true,
    false,
  ]);
});
