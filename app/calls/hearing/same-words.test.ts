import { expect, it } from 'vitest';
import { saysTheSame } from './same-words';

it.each([
  ['I am busy right now', "i'm busy now", true],
  ['Встретимся завтра в 10 часов утра.', 'встречаемся завтра в десять часов утра', true],
  ['Привёз документы', 'привез документ', true],
  ['Wir treffen uns morgen', 'Мы встретимся завтра', false],
  ['yes', 'yes, of course I will', false],
  ['good morning', 'good evening', false],
  ['we meet in the office', 'the dog eats in the kitchen', false],
  ['42', '42', false],
])('«%s» and «%s»: %s', (heard, said, same) => {
  expect(saysTheSame(heard, said)).toBe(same);
});
