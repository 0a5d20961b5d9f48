import { expect, it } from 'vitest';
import { reasonOf } from './reason';

it.each([
  ['Too many letters today.', 'Too many letters today.'],
  ['network error', "Can't reach Murvo"],
  ['Cannot reach Murvo.', "Can't reach Murvo"],
  ['unknown error', 'Not saved'],
  ['HTTP 502', 'Not saved'],
  ['<html>Bad gateway</html>', 'Not saved'],
  ['', 'Not saved'],
])('tells a person why, in a sentence: %s', (message, sentence) => {
  expect(reasonOf({ ok: false, message }, 'Not saved')).toBe(sentence);
});
