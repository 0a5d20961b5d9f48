import { expect, it } from 'vitest';
import { createSecondThoughts } from './second-thoughts';

/** Music, and in it a short moment at another level that sounds like a voice. It is told of a third of a second late. */
function hear(level: number, length: number, isVoice: boolean) {
  const think = createSecondThoughts(() => isVoice);
  return Array.from({ length: 80 }, (_, at) => {
    const isMoment = at >= 50 && at < 50 + length;
    return think(new Float32Array(512).fill(isMoment ? level : 0.1), at >= 58 && at < 58 + length);
  });
}

it.each<[string, boolean, Parameters<typeof hear>]>([
  ['a moment of music', true, [0.1, 6, false]],
  ['a word over it', false, [0.2, 6, false]],
  ['a quiet word that sounds like one by itself too', false, [0.1, 6, true]],
  ['a sentence', false, [0.1, 16, false]],
])('takes back %s: %s', (_, isTakenBack, moment) => {
  expect(hear(...moment).includes(null)).toBe(isTakenBack);
});
