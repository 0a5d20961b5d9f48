/*
 * Pins down how an agent's answer with light markup is read, mostly as tables of input and
 * expected result. The same kind of text is followed through its uses: spans and blocks for
 * drawing, plain text for copying, sentences for the voice, and an answer that is still arriving.
 */
import { describe, expect, it } from 'vitest';
import { copyText, inline, parse, plain, speakable, spoken, streaming, streamingText } from './answer-layout';

const text = (value: string) => [{ text: value }];

// Stars may mark part of a word, while underscores inside a word stay text. Stars with spaces
// around them and escaped ones stay too, and code keeps its stars. The `𝒙` takes two UTF-16 units,
// and must still count as a letter before the underscore.
it.each([
  ['un**believ**able', [{ text: 'un' }, { text: 'believ', bold: true }, { text: 'able' }]],
  ['***x***', [{ text: 'x', bold: true, italic: true }]],
  [
    '*a **b** c*',
    [
      { text: 'a ', italic: true },
      { text: 'b', italic: true, bold: true },
      { text: ' c', italic: true },
    ],
  ],
  ['snake_case, not__this__, 2 * 3 * 4', text('snake_case, not__this__, 2 * 3 * 4')],
  ['\\*not italic\\* and `` none', text('*not italic* and `` none')],
  ['`a*b`', [{ text: 'a*b', code: true }]],
  ['𝒙_y_', text('𝒙_y_')],
])('reads the marks of a line: %s', (line, spans) => {
  expect(inline(line)).toEqual(spans);
});

it.each([
  ['', []],
  ['Here they are:\n- Anna\n- Boris', ['paragraph', 'list']],
  ['# a\rb\n- c\u2028d', ['heading', 'list']],
  ['1990. год\n15:00 созвон', ['paragraph']],
  ['- - -\n---\n* * *', ['rule', 'rule', 'rule']],
  ['- a\n\n- b', ['list']],
  ['- a\ncontinued', ['list', 'paragraph']],
  ['#Title\n####### x\n # x', ['paragraph']],
  ['> a\n>\n> b', ['quote']],
  ['```js\n# no heading\n\n```\n# heading', ['code', 'heading']],
  ['```\n```', []],
])('finds the blocks of %j', (answer, types) => {
  expect(parse(answer).map(({ type }) => type)).toEqual(types);
});

// An indented line without a marker is a detail of the item above; with a marker it is an item one
// level down.
it('reads lists with levels and details, and tables with their header', () => {
  expect(parse('1. Anna\n   New invoice\n  - b')).toEqual([
    {
      type: 'list',
      items: [
        { marker: '1.', ordered: true, level: 0, text: text('Anna'), details: [text('New invoice')] },
        { marker: '-', ordered: false, level: 1, text: text('b'), details: [] },
      ],
    },
  ]);
  const rows = [
    [text('a'), text('b')],
    [text('1'), text('2')],
  ];
  expect(parse('| a | b |\n|---|---|\n| 1 | 2 |')).toEqual([{ type: 'table', header: true, rows }]);
  // With the dashes first there is no header, yet both rows are kept.
  expect(parse('|---|---|\n| a | b |\n| 1 | 2 |')).toEqual([{ type: 'table', header: false, rows }]);
});

// The address follows the link text unless both are the same once the marks are gone. An empty
// cell leaves no separator behind, and a rule becomes a blank line.
it.each([
  ['see [the list](list.txt)', 'see the list (list.txt)'],
  ['[**list**.txt](list.txt)', 'list.txt'],
  ['| a | b |\n|---|---|\n| 1 | |', 'a · b\n1'],
  ['* a\n  1) b\n    c', '• a\n   1) b\n      c'],
  ['# A\n---\nb', 'A\n\nb'],
])('writes %j as plain text', (answer, written) => {
  expect(plain(answer)).toBe(written);
});

// A list is left out when words come before it; alone, its first three top items are read, without
// details. An emoji does not count as words. Tables are silent, and Armenian text ends with its
// own full stop.
it.each([
  ['Here they are:\n- Anna\n- Boris', 'Here they are:'],
  ['see [the list](list.txt)', 'see the list.'],
  ['- a\n- b\n  detail\n  - inner\n- c\n- d', 'a. b. c.'],
  ['👍\n- a', 'a.'],
  ['| a |\n| b |', ''],
  ['# Title\nAnna · 3 new', 'Anna, 3 new.'],
  ['Բարեւ', 'Բարեւ։'],
  ['Done.\n**###TEXT###**\nDear Anna,', 'Done.'],
])('reads %j aloud as %j', (answer, said) => {
  expect(spoken(answer)).toBe(said);
});

it('keeps the text for the field apart', () => {
  expect(speakable('Done. ###TEXT### Dear Anna')).toBe('Done. ');
  expect(copyText('**Done**', ' \u0085')).toBe('Done');
  expect(copyText('Done', 'Dear Anna')).toBe('Dear Anna');
});

describe('while the answer is still coming', () => {
  // A mark still open is hidden until its partner comes, while closed pairs, a list's star and
  // everything inside an open code block stay.
  it.each([
    ['Some **bold', 'Some bold'],
    ['a `b', 'a b'],
    ['a **b** *c', 'a **b** c'],
    ['**a**, **b *c', '**a**, b c'],
    ['* **a*', '* a'],
    ['Some **', 'Some'],
    ['2 * 3', '2 * 3'],
    ['```\nSome **bold', '```\nSome **bold'],
  ])('draws %j as %j', (answer, shown) => {
    expect(streamingText(answer)).toBe(shown);
  });

  // The `1` may yet grow into `1.` and start a list, so it is drawn as a block but not spoken.
  it('says nothing that may still turn into a list', () => {
    const { blocks, spoken } = streaming('You have 4 new emails.\n\n1');
    expect(blocks).toHaveLength(2);
    expect(spoken).toBe('You have 4 new emails.');
  });
});
