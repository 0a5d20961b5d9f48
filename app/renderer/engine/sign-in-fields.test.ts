import { expect, it } from 'vitest';
import { emailCompletion } from './known-emails';
import { passwordScore } from './password';

it.each([
  ['ada@', 'gmail.com'],
  ['ada@O', 'utlook.com'],
  ['ada@gmail.com', ''],
  ['Gr', 'ace@navy.example'],
  ['grace@', 'navy.example'],
  ['a@b@', ''],
  ['@', ''],
  ['ada', ''],
  ['', ''],
])('completes %j with %j', (typed, rest) => {
  expect(emailCompletion(typed, ['grace@navy.example'])).toBe(rest);
});

it.each([
  ['', 0],
  ['Ab1!xy', 1],
  ['abcdefgh', 1],
  ['Abcdefgh1', 2],
  ['Abcdefghijk1', 3],
  ['пароль-На-8', 1],
])('scores the password %j with %i', (password, score) => {
  expect(passwordScore(password)).toBe(score);
});
