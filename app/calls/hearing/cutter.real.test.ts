/*
 * Runs recorded speech through the real detector, the judge and the cutter together, over silence,
 * noise and music. Sound goes in as small chunks, as it would live, and the pieces are then held
 * against the known places of the words. It is skipped where the recordings are missing.
 */
import { existsSync } from 'node:fs';
import { afterAll, describe, expect, it } from 'vitest';
import { buildModelHost } from '../../models/testing';
import { createDetectors } from '../sound/detector';
import { type Bed, makeBed, makeTalk, RECORDINGS, startCutter } from '../testing';
import type { Piece } from './cutter';
import { createJudge } from './judge';

describe.skipIf(!existsSync(RECORDINGS))('with the detector', () => {
  const detectors = createDetectors({
    script: buildModelHost(),
    model: 'app/bundled/silero_vad.onnx',
    log() {},
  });
  afterAll(detectors.stop);

  async function cut(sound: Float32Array): Promise<Piece[]> {
    const { cutter, pieces } = startCutter({ isJudged: true });
    const detector = detectors.create();
    if (!detector) throw new Error('the model is missing');
    const { judge, finish } = createJudge(cutter, detector);
    for (let at = 0; at < sound.length; at += 500) {
      const samples = sound.subarray(at, at + 500);
      // The cutter gets the samples first, since it measures them from its own buffer when the
      // verdicts arrive.
      cutter.push(samples);
      judge(samples);
      if (at % 8000 === 0) await finish();
    }
    // The last verdicts have to be in before the end, because closing a piece cuts it a little
    // behind the last voice known so far.
    await finish();
    cutter.end();
    await detector.rest();
    return pieces;
  }

  it.each<[Bed, number, number[]]>([
    ['silence', 0, [0.15]],
    ['silence', 0, [0.5, 1.5]],
    ['noise', 12, [0.3]],
    ['noise', 12, [0.6, 2]],
    ['music', 12, [0.3]],
    ['music', 12, [0.6, 2]],
    ['noise', 6, [0]],
    ['music', 6, [0]],
  ])('cuts real speech over %s between its words, and loses none', async (bed, decibels, pauses) => {
    const { sound, words } = makeTalk(pauses, bed, decibels);
    const pieces = await cut(sound);
    const near = 0.07;
    // One piece has to hold the whole word, give or take 0.07 s: a word from 1 to 1.4 needs a
    // piece that starts by 1.07 and ends no earlier than 1.33. Split over two pieces, it counts as
    // broken.
    const broken = words.filter(
      ({ at, end }) => !pieces.some((piece) => piece.at <= at + near && piece.end >= end - near),
    );
    expect(broken).toEqual([]);
    expect(pieces.filter((piece) => !words.some(({ at, end }) => at < piece.end && end > piece.at))).toEqual([]);
    // A single piece over everything would pass both checks above.
    expect(pieces.length).toBeGreaterThan(1);
  });

  it.each<Bed>(['noise', 'music'])('hears nobody in %s alone', async (bed) => {
    expect(await cut(makeBed(bed, 20, 0.1))).toEqual([]);
  });
});
