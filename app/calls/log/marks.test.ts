import { expect, it } from 'vitest';
import { marksOf } from './marks';

it.each<[text: string, marks: string]>([
  ['Please send the report by Friday', 'date deadline request'],
  ['Встретимся в среду', 'date'],
  ['до пятницы', 'date deadline'],
  ['Это стоит 250 долларов', 'money'],
  ['That is 5 thousand dollars, or €4,500', 'money'],
  ['Перепроверь, пожалуйста, данные', 'request'],
  ["Let’s say at 10 o'clock", 'time'],
  ['I will be there in an hour', 'time'],
  ['перезвоню через полчаса', 'time request'],
  ['at 5pm', 'time'],
  ['write to anna.k+work@example.co.uk', 'contact'],
  ['my number is +374 (10) 55 44 33', 'contact'],
  ['请记得 3点开会', 'time request'],
  ['add 20 percent', 'request number'],
  // What every conversation is full of.
  ['пожалуйста', ''],
  ['Hello', ''],
  ['We met on a Wednesday', ''],
  ['about 40 percent', ''],
  ['We are in a meeting, in an office', ''],
  ['2 amazing days', ''],
  ['   ', ''],
])('«%s»: %s', (text, marks) => {
  expect(marksOf(text).join(' ')).toBe(marks);
});

it('looks at the words and their translation together', () => {
  expect(marksOf('двести пятьдесят', '$250')).toEqual(['money']);
});
