import { existsSync } from 'node:fs';
import { afterAll, describe, expect, it } from 'vitest';
import { buildModelHost } from '../../models/testing';
import { RATE } from '../samples';
import { createDetectors } from '../sound/detector';
import { type Bed, makeBed, makeTalk, RECORDINGS } from '../testing';
import { type CutterPorts, createCutter, type Piece } from './cutter';
import { createJudge } from './judge';

function start(ports: Partial<CutterPorts> = {}) {
  const pieces: Piece[] = [];
  let id = 0;
  const cutter = createCutter({
    nextId: () => ++id,
    isJudged: false,
    shape: () => null,
    isDeaf: () => false,
    measured() {},
    finished: (piece) => pieces.push(piece),
    wantsDraft: () => false,
    drafted() {},
    ...ports,
  });
  return { cutter, pieces };
}

describe.skipIf(!existsSync(RECORDINGS))('with the detector', () => {
  const detectors = createDetectors({
    script: buildModelHost(),
    model: 'app/bundled/silero_vad.onnx',
    log() {},
  });
  afterAll(detectors.stop);

  async function cut(sound: Float32Array): Promise<Piece[]> {
    const { cutter, pieces } = start({ isJudged: true });
    const detector = detectors.create();
    if (!detector) throw new Error('the model is missing');
    const { judge, finish } = createJudge(cutter, detector);
    for (let at = 0; at < sound.length; at += 500) {
      const samples = sound.subarray(at, at + 500);
      cutter.push(samples);
      judge(samples);
      if (at % 8000 === 0) await finish();
    }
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
  ])('cuts real speech over %s between its words, and loses none', async (bed, decibels, pauses) => {
    const { sound, words } = makeTalk(pauses, bed, decibels);
    const pieces = await cut(sound);
    const near = 0.07;
    const broken = words.filter(
      ({ at, end }) => !pieces.some((piece) => piece.at <= at + near && piece.end >= end - near),
    );
    expect(broken).toEqual([]);
    expect(pieces.filter((piece) => !words.some(({ at, end }) => at < piece.end && end > piece.at))).toEqual([]);
    expect(pieces.length).toBeGreaterThan(3);
  });

  it.each<Bed>(['noise', 'music'])('hears nobody in %s alone', async (bed) => {
    expect(await cut(makeBed(bed, 20, 0.1))).toEqual([]);
  });
});

it('is deaf to what came in while it was, however late that is judged', () => {
  let isDeaf = false;
  const { cutter, pieces } = start({ isJudged: true, isDeaf: () => isDeaf });
  const second = new Float32Array(RATE).fill(0.1);
  for (const deaf of [false, true, false]) {
    isDeaf = deaf;
    cutter.push(second);
  }
  cutter.judge(new Array(93).fill(true));
  cutter.end();
  expect(pieces.map(({ at, end }) => [at, end])).toEqual([
    [0, 1.19],
    [1.51, 3],
  ]);
});

describe('by loudness', () => {
  /** Stretches of sound: how long, and how loud. */
  const play = (...stretches: [seconds: number, level: number][]) =>
    Float32Array.from(
      stretches.flatMap(([time, level]) => Array.from({ length: time * RATE }, (_, at) => (at % 2 ? level : -level))),
    );
  const VOICE = 0.2;
  const ROOM = 0.001;

  it.each<[string, [number, number][], [id: number, at: number, end: number, cont: boolean][], Partial<CutterPorts>?]>([
    [
      'ends a piece at a pause, and takes the edges of its words along',
      [
        [1.2, ROOM],
        [0.9, VOICE],
        [0.51, ROOM],
        [0.9, VOICE],
      ],
      [
        [1, 0.95, 2.3, false],
        [2, 2.36, 3.51, false],
      ],
    ],
    [
      'takes no click for a word',
      [
        [1.2, ROOM],
        [0.24, VOICE],
        [0.6, ROOM],
        [0.6, VOICE],
        [0.6, ROOM],
      ],
      [[2, 1.79, 2.84, false]],
    ],
    [
      'cuts long speech between two words',
      [
        [4.5, VOICE],
        [0.03, 0.02],
        [1.5, VOICE],
        [0.6, ROOM],
      ],
      [
        [1, 0, 4.515, true],
        [2, 4.515, 6.23, false],
      ],
    ],
    [
      'cuts speech without an end where it is quietest',
      [
        [6.3, VOICE],
        [0.3, 0.1],
        [3, VOICE],
      ],
      [
        [1, 0, 6.585, true],
        [2, 6.585, 9.6, false],
      ],
    ],
    [
      'follows another shape',
      [
        [0.9, VOICE],
        [0.51, ROOM],
        [0.9, VOICE],
        [0.6, ROOM],
      ],
      [[1, 0, 2.51, false]],
      { shape: () => ({ pauseEnd: 0.54 }) },
    ],
    ['hears nothing while it is deaf', [[2, VOICE]], [], { isDeaf: () => true }],
  ])('%s', (_, stretches, expected, ports) => {
    const { cutter, pieces } = start(ports);
    const sound = play(...stretches);
    for (let at = 0; at < sound.length; at += 1000) cutter.push(sound.subarray(at, at + 1000));
    cutter.end();
    const round = (time: number) => Math.round(time * 1000) / 1000;
    expect(pieces.map(({ id, at, end, cont }) => [id, round(at), round(end), cont])).toEqual(expected);
    for (const { samples, at, end } of pieces) {
      expect(samples).toEqual(sound.subarray(Math.round(at * RATE), Math.round(end * RATE)));
    }
  });
});
