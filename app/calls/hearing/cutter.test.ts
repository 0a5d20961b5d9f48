/*
 * Checks where the cutter places its cuts, with made-up sound whose levels and lengths are known
 * to the sample. Some tests hand over the verdicts of a detector by hand, after all the sound is
 * in; the others leave the decision to loudness. Expected times follow from frames of 480 samples,
 * 0.03 s each, and from the lengths in the cutter's two manners.
 */
import { describe, expect, it } from 'vitest';
import { RATE } from '../../shared/sound';
import { startCutter } from '../testing';
import { type CutterPorts, WINDOW } from './cutter';

it('is deaf to what came in while it was, however late that is judged', () => {
  let isDeaf = false;
  const { cutter, pieces } = startCutter({ isJudged: true, isDeaf: () => isDeaf });
  const second = new Float32Array(RATE).fill(0.1);
  for (const deaf of [false, true, false]) {
    isDeaf = deaf;
    cutter.push(second);
  }
  // Three seconds hold 93 whole windows. A frame that touches the deaf second is deaf, so voice
  // ends at 0.99 and starts again at 2.01. With 0.2 s behind and 0.5 s before, that makes 1.19 and
  // 1.51; the last end is held to the 3 s there are.
  cutter.judge(new Array(93).fill(true));
  cutter.end();
  expect(pieces.map(({ at, end }) => [at, end])).toEqual([
    [0, 1.19],
    [1.51, 3],
  ]);
});

/** Stretches of sound: how long, and how loud. */
const play = (...stretches: [seconds: number, level: number][]) =>
  Float32Array.from(
    stretches.flatMap(([time, level]) => Array.from({ length: time * RATE }, (_, at) => (at % 2 ? level : -level))),
  );
const VOICE = 0.2;
/**
 * Under the 0.003 that loudness asks of a voice, but above dead silence, so a detector's word
 * still counts in it.
 */
const ROOM = 0.001;

it('makes no piece of a voice that is taken back', () => {
  const { cutter, pieces } = startCutter({ isJudged: true });
  cutter.push(new Float32Array(3 * RATE).fill(0.1));
  const [quiet, voice] = [new Array(20).fill(false), new Array(6).fill(true)];
  // The null takes back all seven frames of the first voice, which leaves it none and so no piece.
  // Its number is spent all the same, and the second voice is piece 2.
  cutter.judge([...quiet, ...voice, null, ...quiet, ...voice, ...quiet]);
  expect(pieces.map(({ id }) => id)).toEqual([2]);
});

describe('with a detector that tells of all a fifth of a second late', () => {
  // In the first case the word is over before it is noticed at 1.23: the piece starts 0.5 s
  // earlier, at 0.73, and ends 0.2 s behind that one frame, at 1.46. In the second the cut falls
  // in the middle of the silent frame, at 3.315. The six frames still called voice after it are
  // among the next piece's first eight, which don't count, so that piece is dropped.
  it.each<[string, [number, number][], number[][]]>([
    [
      'loses no short word before dead silence',
      [
        [1, 0],
        [0.18, VOICE],
        [1, 0],
      ],
      [[0.73, 1.46]],
    ],
    [
      'takes the last of a voice for no piece of its own',
      [
        [3.3, VOICE],
        [0.03, 0],
        [1, ROOM],
      ],
      [[0, 3.315]],
    ],
  ])('%s', (_, stretches, expected) => {
    const { cutter, pieces } = startCutter({ isJudged: true });
    const sound = play(...stretches);
    cutter.push(sound);
    // The samples are 32-bit floats, so 0.2 has to be rounded the same way to compare equal.
    // Before the first 0.2 s there is no sample, and nobody speaks.
    const speaks = (at: number) => Math.abs(sound[Math.round(at - 0.2 * RATE)] ?? 0) === Math.fround(VOICE);
    cutter.judge(Array.from({ length: sound.length / WINDOW }, (_, window) => speaks(window * WINDOW)));
    cutter.end();
    expect(pieces.map(({ at, end }) => [at, end])).toEqual(expected);
  });
});

describe('by loudness', () => {
  // Numbers are given when a piece opens, so the click of 0.24 s, under the 0.3 s of voice a piece
  // needs, uses up 1. The stretch at 0.1 is half as loud as the voice, too loud for a gap between
  // words, so that cut waits until the piece is 7.5 s long.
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
        [1, 0, 6.435, true],
        [2, 6.435, 9.6, false],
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
    const { cutter, pieces } = startCutter(ports);
    const sound = play(...stretches);
    // 1000 is no multiple of a frame, so frames lie across two pushes and the rest has to wait for
    // the next one.
    for (let at = 0; at < sound.length; at += 1000) cutter.push(sound.subarray(at, at + 1000));
    cutter.end();
    const round = (time: number) => Math.round(time * 1000) / 1000;
    expect(pieces.map(({ id, at, end, cont }) => [id, round(at), round(end), cont])).toEqual(expected);
    for (const { samples, at, end } of pieces) {
      // The buffer drops old sound and shifts as it goes; this shows that positions still point at
      // the right samples afterwards.
      expect(samples).toEqual(sound.subarray(Math.round(at * RATE), Math.round(end * RATE)));
    }
  });
});
