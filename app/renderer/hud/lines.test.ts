import { expect, it } from 'vitest';
import { paginate } from './lines';

/** What only tells where a word ends takes no room. */
const seen = (text: string) => text.replaceAll('\u200b', '');
/** Every character is as wide as the next. */
const ruler = (width: number) => ({ width, measure: (text: string) => Array.from(seen(text)).length });
const pages = (text: string, width: number) => paginate(text, ruler(width)).map(seen);

it.each([
  ['', 10, ['']],
  ['one  line', 10, ['one line']],
  ['two lines of words', 10, ['two lines\nof words']],
  ['使用 Murvo 写作，很好。', 6, ['使用\nMurvo写', '作，很好。']],
  ['ภาษาไทยไม่มีช่องว่าง', 12, ['ภาษาไทยไม่มี\nช่องว่าง']],
  ['한국어 문장 입니다', 8, ['한국어 문장\n입니다']],
  ['a Donaudampfschiff b', 8, ['a\nDonauda…', 'b']],
])('breaks %j into whole lines', (text, width, expected) => {
  expect(pages(text, width)).toEqual(expected);
});

it('ends a page after a sentence, else after a clause, else so that the pages are alike', () => {
  expect(pages('one two three? four five six seven eight', 12)).toEqual([
    'one two\nthree?',
    'four five\nsix',
    'seven eight',
  ]);
  expect(pages('one two three, four five six seven eight', 12)[0]).toBe('one two\nthree,');
  expect(pages('one two three four five six seven eight', 12)[0]).toBe('one two\nthree four');
});

it('loses no word on the way', () => {
  const text = Array.from({ length: 60 }, (_, index) => `word${index}${index % 7 ? '' : ','}`).join(' ');
  expect(pages(text, 30).join('\n').split(/\s/).join(' ')).toBe(text);
});
