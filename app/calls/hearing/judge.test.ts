import { setImmediate as immediate } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { RATE } from '../../shared/sound';
import { joinSamples, levelOf } from '../samples';
import { makeBed, startCutter } from '../testing';
import { WINDOW } from './cutter';
import { createJudge } from './judge';

it('asks no detector about a hiss that goes on and on, but lets it hear what came before a voice', async () => {
  const { cutter } = startCutter({ isJudged: true });
  const asked: number[] = [];
  const { judge, finish } = createJudge(cutter, {
    async accept(sound) {
      asked.push(sound.length / WINDOW);
      return new Array(sound.length / WINDOW).fill(false);
    },
    rest() {},
  });
  async function hear(sound: Float32Array) {
    asked.length = 0;
    for (let at = 0; at < sound.length; at += RATE / 10) {
      cutter.push(sound.subarray(at, at + RATE / 10));
      judge(sound.subarray(at, at + RATE / 10));
      await immediate();
    }
    return asked.reduce((sum, windows) => sum + windows, 0) * (WINDOW / RATE);
  }

  const hiss = makeBed('noise', 10, 0.05);
  expect(await hear(hiss)).toBeLessThan(2);
  expect(await hear(hiss)).toBe(0);
  const louder = hiss.slice(0, RATE / 2).map((sample) => sample * 1.5);
  expect(await hear(louder)).toBeGreaterThan(0.5);
  await finish();
});

it('notices a voice as soon as the detector can tell', async () => {
  const { cutter } = startCutter({ isJudged: true });
  let loud = 0;
  const { judge } = createJudge(cutter, {
    accept: async (sound) =>
      Array.from({ length: sound.length / WINDOW }, (_, window) => {
        loud += levelOf(sound.subarray(window * WINDOW, (window + 1) * WINDOW)) > 0.05 ? 1 : 0;
        // Of a word's first sounds it makes nothing yet.
        return loud > 8;
      }),
    rest() {},
  });
  const sound = joinSamples([makeBed('music', 3, 0.01), makeBed('music', 1, 0.2)]);
  let at = 0;
  for (; !cutter.isTalking() && at < sound.length; at += RATE / 10) {
    cutter.push(sound.subarray(at, at + RATE / 10));
    judge(sound.subarray(at, at + RATE / 10));
    await immediate();
  }
  expect(at / RATE).toBeLessThan(3.45);
});
