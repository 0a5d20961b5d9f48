import { expect, it } from 'vitest';
import { clean } from './heard-clean';

it.each([
  ['Субтитры сделал Иван Петров', ''],
  ['Hello everyone. Subtitles by Jane Doe', 'Hello everyone.'],
  ['Thanks for watching!', ''],
  ['Продолжение следует...', ''],
  ['以下是普通话的句子，使用简体中文。', ''],
  [
    'And at the end he only said to all of them thanks for watching',
    'And at the end he only said to all of them thanks for watching',
  ],
  // A number is no loop.
  ['It cost 10000 and 2025', 'It cost 10000 and 2025'],
  ['...', ''],
  ['2025', '2025'],
  ['小小小小小小小小', '小'],
  ['我看你了我看你了我看你了我看你了', '我看你了'],
  ['我看你了，我看你了，我看你了，我看你了。', '我看你了。'],
  ['我的儿子Ｂ我知道', '我的儿子，我知道'],
  ['I love you I love you, I love you! I love you', 'I love you'],
  ['I love you I love you I love you', 'I love you I love you I love you'],
  ['no, no, no, no, no', 'no, no, no, no, no'],
  ['so  and then we go and then we go and then we go and then we go home', 'so and then we go home'],
])('of "%s" a call shows "%s"', (heard, shown) => {
  expect(clean(heard)).toBe(shown);
});
