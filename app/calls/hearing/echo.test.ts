import { expect, it } from 'vitest';
import { isEcho } from './echo';

const said = (at: number, end: number, text: string, trans = '') => ({ at, end, text, trans });

it.each<[line: string, other: string, isTheirs: boolean]>([
  ['Yes!', 'yes, of course', true],
  ['Yes please', 'yes, of course', false],
  ['we meet at 10 tomorrow', 'we meet at ten', true],
  ['we leave at 10 tomorrow', 'we meet at ten', false],
  ['no no no never mind', 'No.', true],
  ['Всё ещё', 'все еще здесь', true],
  ['你好吗', '你好', true],
  ['…', '…', false],
  ['Hello', '…', false],
])('knows the other side’s words from the speakers: %s', (line, other, isTheirs) => {
  expect(isEcho(said(5, 7, line), [said(4.8, 6.8, other)], false)).toBe(isTheirs);
});

const hello = said(5.2, 6.4, 'Hello.');
const train = [said(5.6, 11.2, 'The train leaves from platform nine'), said(11.2, 18.7, 'in ten minutes, they say.')];
const german = [said(2, 4, 'Wir sehen uns morgen.', 'See you tomorrow.')];

it.each<[what: string, line: ReturnType<typeof said>, others: ReturnType<typeof said>[], isRead: boolean, is: boolean]>(
  [
    ['an answer', said(6.2, 7.5, 'How are you?'), [hello, said(6.8, 8.9, 'Fine, how are you?')], false, false],
    ['a quick yes', said(4, 5.2, 'Yes?'), [said(4.5, 5.7, 'Yes.')], false, false],
    ['what the person repeats', said(2.3, 3.3, 'Okay.'), [said(1.2, 2.5, 'Okay.')], false, false],
    ['a word that they say later', said(5.4, 6.2, 'Okay.'), [...train, said(18.7, 20, 'Okay?')], false, false],
    ['a long talk from its middle on', said(10.4, 14, 'platform nine in ten minutes'), train, false, true],
    ['the end of it, late', said(18.2, 19.1, 'they say'), train, false, true],
    ['the end of a translation read aloud', said(8, 8.8, 'tomorrow'), german, true, true],
    ['an answer in its words', said(8, 9.5, 'See you tomorrow!'), german, true, false],
    ['a translation only to be read', said(8, 8.8, 'Tomorrow!'), german, false, false],
  ],
)('tells an echo by its time as well: %s', (_, line, others, isRead, is) => {
  expect(isEcho(line, others, isRead)).toBe(is);
});
