/*
 * Checks how the live list puts together what arrives in pieces: drafts, translations,
 * corrections, replies and questions. Each test feeds events in the order a call might send them
 * and compares the visible rows, which `shown` turns into short strings. Order, replacement and
 * what is dropped can all be read from these.
 */
import { expect, it } from 'vitest';
import type { HeardLine } from '../../../../shared/calls';
import type { Question } from './asking';
import { createLines, isLine } from './lines';

const heard = (id: number, text: string, more: Partial<HeardLine> = {}): HeardLine => ({
  ...{ id, at: id, end: id + 1, text, draft: false },
  ...more,
});
const question = (key: string, more: Partial<Question> = {}): Question => ({
  ...{ key, q: key, a: '', note: '', saved: false },
  ...more,
});
/**
 * A line reads "translation = text", or the text alone when it has no translation.
 */
const shown = ({ items }: ReturnType<typeof createLines>) =>
  items().map((item) => (isLine(item) ? [item.trans, item.text].filter(Boolean).join(' = ') : `${item.q}? ${item.a}`));

it('keeps the better translation, and nothing of a cough', () => {
  const lines = createLines();
  lines.line(heard(1, 'Guten', { draft: true }));
  lines.trans({ id: 1, text: 'Good', draft: true });
  lines.line(heard(1, 'Guten Tag.'));
  expect(shown(lines)).toEqual(['Good = Guten Tag.']);
  lines.trans({ id: 1, text: 'Good day.' });
  // A draft that comes after the final translation must not replace it.
  lines.trans({ id: 1, text: 'Good da', draft: true });
  // The final text is empty, which takes the draft off the list again.
  lines.line(heard(2, 'Hm', { draft: true }));
  lines.line(heard(2, ''));
  lines.line(heard(3, 'Hello.'));
  // The translation equals the text, so none is shown, and the late draft must not bring one back.
  lines.trans({ id: 3, text: 'Hello.', same: true });
  lines.trans({ id: 3, text: 'Hell', draft: true });
  expect(shown(lines)).toEqual(['Good day. = Guten Tag.', 'Hello.']);
});

it('puts what was heard again where it was said, and leaves questions where they were asked', () => {
  const lines = createLines();
  for (const id of [3, 4, 5, 6]) lines.line(heard(id, `line ${id}`));
  lines.question(question('qa1', { wait: true }));
  lines.line(heard(7, 'line 7'));
  const part = (id: number, text: string) => ({ id, at: 4, end: 6, text });
  lines.fix({ ids: [4, 5, 6], parts: [part(4, 'One sentence.'), part(4.01, 'Another.')] });
  lines.question(question('qa1', { a: 'Yes.' }));
  expect(shown(lines)).toEqual(['line 3', 'One sentence.', 'Another.', 'qa1? Yes.', 'line 7']);

  lines.clear();
  // The question went with the clearing, so its answer has nothing to fill and is not added as
  // new.
  lines.question(question('qa1', { a: 'Too late.' }));
  expect(shown(lines)).toEqual([]);
});

it('puts what the person said before the answer to it, in their own call', () => {
  const lines = createLines();
  lines.line(heard(9, 'another call'));
  lines.begin();
  for (const id of [3, 6]) lines.line(heard(id, `line ${id}`));
  // Said at 4.5, so it goes between 3 and 6. The line at 9 stays above it, because times are
  // compared only within one call.
  lines.line({ ...heard(0, 'mine'), id: 'me1', at: 4.5, me: true });
  expect(shown(lines)).toEqual(['another call', 'line 3', 'mine', 'line 6']);
});

it('lets the oldest of a long call go, and takes nothing late for another call', () => {
  const lines = createLines();
  for (let id = 1; id <= 2000; id++) lines.line(heard(id, `line ${id}`));
  lines.question(question('qa1', { wait: true }));
  lines.begin();
  lines.trans({ id: 2000, text: 'of the call before' });
  lines.line(heard(1, 'another call'));
  for (const text of ['Ja.', 'Nein.']) lines.reply({ at: 2, text, trans: '', lang: 'de', voiced: false });
  // Of 2003 lines the oldest three are gone; the other 2000 and the question make 2001.
  expect(shown(lines)).toHaveLength(2001);
  expect(shown(lines)[0]).toBe('line 4');
  expect(shown(lines).slice(-5)).toEqual(['line 2000', 'qa1? ', 'another call', 'Ja.', 'Nein.']);
});

it('shows all of a call that was on before the page was, each line once', () => {
  const lines = createLines();
  lines.line(heard(3, 'line 3'));
  const call = { id: 'now', started: '2027-01-01T10:00:00Z', ended: null, from: 'de', to: 'en', seconds: 4 };
  // Asked 1.5 seconds after the start, which puts it between the lines at 1 and 2.
  const qa = [{ q: 'When', a: 'At ten.', note: '', at: [], asked: '2027-01-01T10:00:01.500Z' }];
  lines.catchUp({ ...call, lines: [1, 2, 3].map((id) => ({ id, at: id, end: id + 1, text: `line ${id}` })), qa });
  // Lines taken from the record can still get a translation later.
  lines.trans({ id: 2, text: 'better' });
  expect(shown(lines)).toEqual(['line 1', 'When? At ten.', 'better = line 2', 'line 3']);
});
