/*
 * Checks that an open word pack keeps its pages, its search and its struck words apart when
 * answers arrive out of order. `opened()` starts one pack whose page requests and strikes are
 * answered by hand, each numbered from 0 in the order of the calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ask } from '../kit/ask';
import { answeredLater, bridge, REFUSED } from './testing';
import { createWordPacks, packLang, type WordPacksPorts } from './word-pack';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const page = (terms: string[], total = terms.length, excluded: string[] = []) => ({
  ok: true,
  body: { terms, total, excluded },
});

function opened() {
  const pages = answeredLater<object>();
  const strikes = answeredLater<object>();
  const packs = createWordPacks({
    api: bridge<WordPacksPorts['api']>({ professionTerms: pages.method, setProfessionTermExcluded: strikes.method }),
    ask,
  });
  const pack = packs.openPack('doctor', 'en');
  const answer = async (answers: typeof pages, question: number, reply: object) => {
    answers.answer(question, reply);
    await later();
  };
  return { pages, strikes, packs, pack, answer };
}

it('joins the pages of one search only, whatever comes late', async () => {
  const { pages, pack, answer } = opened();
  await answer(pages, 0, page(['gauze', 'scalpel'], 4));
  // Only starts the wait of 300 ms; until it ends, the query is still the old one.
  pack.setQuery('s');
  // Pressed before the search has gone out: still a page of the old list.
  pack.more();
  await later(300);
  // The newer request is answered first. The older page then finds that it is no longer the newest
  // and adds nothing.
  await answer(pages, 2, page(['scalpel'], 1));
  await answer(pages, 1, page(['stent', 'suture'], 4));
  expect(pages.method.mock.calls).toMatchObject([[{ offset: 0 }], [{ q: '', offset: 2 }], [{ q: 's', offset: 0 }]]);
  // A search leaves the pack's size alone: 1 word matches, while 4 is from the read without a
  // query.
  expect([pack.terms(), pack.total(), pack.packTotal()]).toEqual([['scalpel'], 1, 4]);
});

it('brings back a word whose strike is refused, and no other', async () => {
  const { pages, strikes, packs, pack, answer } = opened();
  packs.toggleExcluded('Gauze');
  packs.toggleExcluded('stent');
  await answer(pages, 0, page(['Gauze', 'stent', 'suture'], 3, ['SUTURE']));
  const struck = () => pack.terms().filter(packs.isStruck);
  expect(struck()).toEqual(['Gauze', 'stent', 'suture']);
  // This list lacks Gauze, whose strike is still open, and must not undo it.
  await answer(strikes, 1, page([], 0, ['suture', 'stent']));
  await answer(strikes, 0, REFUSED);
  expect(struck()).toEqual(['stent', 'suture']);
});

// Only codes of two letters count, after the part behind a hyphen is cut off: "zh-hant" gives
// "zh", "yue" is passed over for "fr".
it.each([
  ['auto', '', 'de', 'de'],
  ['zh-hant', 'fr', 'de', 'zh'],
  ['yue', 'fr', 'de', 'fr'],
  ['auto', 'hye', 'de', 'de'],
])('reads a pack for "%s", written as "%s" in a window in %s, in %s', (spoken, written, uiLang, language) => {
  expect(packLang(spoken, written, uiLang)).toBe(language);
});
