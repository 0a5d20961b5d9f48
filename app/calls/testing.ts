/*
 * Makes test sounds in which the time of each word is known. Recorded sentences are read from
 * disk, cut to their words and laid one after the other over a made bed of silence, noise or
 * music; the words come back with their times in the finished sound. The chance behind the beds
 * starts from a fixed seed, so the same arguments give the same sound. A cutter that collects its
 * pieces can be started beside it.
 */
import { readFileSync } from 'node:fs';
import { RATE } from '../shared/sound';
import { type CutterPorts, createCutter, type Piece } from './hearing/cutter';
import { levelOf } from './samples';

/** In seconds. */
export interface Word {
  text: string;
  at: number;
  end: number;
}

/** People who read aloud. The packages of the virtual desktop bring them. */
export const RECORDINGS = '/usr/share/pocketsphinx/test/data';
const austen = (part: string) => `librivox/sense_and_sensibility_01_austen_64kb-${part}.wav`;

/**
 * The pattern in makeTalk takes it for a word: it moves the time on, but is not listed.
 */
const PAUSE = '_';
/** Each word and where it ends, behind the place where the first one begins. */
const SENTENCES: readonly [file: string, begin: number, words: string][] = [
  [
    austen('0870'),
    0.3,
    `mister 0.63 john 1.00 dashwood 1.56 had 1.84 then 2.21 leisure 2.72 to 2.90 consider 3.45 how 3.90 much 4.32
     there 4.53 might 4.78 be 4.94 prudently 5.46 in 5.56 his 5.75 power 6.04 to 6.14 do 6.35 for 6.61 them 6.90`,
  ],
  [austen('0880'), 0.21, 'he 0.33 was 0.56 not 0.95 _ 1.12 an 1.30 ill 1.48 disposed 2.12 young 2.33 man 2.80'],
  ['goforward.raw', 0.5, 'go 0.64 forward 1.13 ten 1.53 meters 2.12'],
  [
    austen('0890'),
    0.28,
    `unless 0.58 to 0.70 be 0.86 rather 1.22 cold 1.74 hearted 2.21 and 2.41 rather 2.78 selfish 3.59 is 3.87 to 3.98
     be 4.16 ill 4.37 disposed 5.09`,
  ],
  ['goforward.raw', 1.25, 'ten 1.53'],
  [austen('0930'), 0.21, 'he 0.39 might 0.64 even 0.93 have 1.07 been 1.32 made 1.68 amiable 2.27 himself 2.86'],
];

function readSound(file: string): Float32Array {
  const bytes = readFileSync(`${RECORDINGS}/${file}`);
  const samples = bytes.subarray(file.endsWith('.wav') ? 44 : 0);
  // 16-bit samples become -1 to just under 1. Nothing is resampled, so a file has to be at RATE
  // already.
  return Float32Array.from({ length: samples.length >> 1 }, (_, index) => samples.readInt16LE(2 * index) / 32_768);
}

/** The same at every run. */
function createChance() {
  let seed = 1;
  return () => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    // The seed stays below 2 ** 31, which gives values from -1 to just under 1.
    return seed / 2 ** 30 - 1;
  };
}

/** What plays below the voices, each at a level of about 1. */
const BEDS = {
  silence: () => 0,
  // Even chance within ±1.7 has a root mean square of 1.7 / √3, about 0.98.
  noise: (_: number, chance: () => number) => chance() * 1.7,
  /** Chords, a tune that is plucked, and a drum. */
  music(time: number, chance: () => number): number {
    // Two beats a second, and a new root after four. At 2.75 s the beat is 5 and half over, so the
    // root is 174.6 and the tune plays 2.52 times that.
    const beat = Math.floor(time * 2);
    const since = time * 2 - beat;
    const root = [220, 174.6, 261.6, 196][Math.floor(beat / 4) % 4] ?? 0;
    const tone = (frequency: number) =>
      [1, 2, 3, 4].reduce((sum, step) => sum + Math.sin(2 * Math.PI * frequency * step * time) / step, 0);
    const chord = tone(root) + tone(root * 1.26) + tone(root * 1.5);
    const tune = tone(root * ([2, 2.52, 3, 4][beat % 4] ?? 0)) * Math.exp(-since * 4);
    return (chord / 3 + tune + chance() * Math.exp(-since * 20)) / 1.2;
  },
};
export type Bed = keyof typeof BEDS;

export function makeBed(bed: Bed, seconds: number, level: number): Float32Array {
  const chance = createChance();
  return Float32Array.from({ length: seconds * RATE }, (_, index) => BEDS[bed](index / RATE, chance) * level);
}

/** Sentences one after the other with these pauses between them, over a bed so many decibels below them. */
export function makeTalk(pauses: readonly number[], bed: Bed, decibels: number) {
  const words: Word[] = [];
  const voices: { at: number; sound: Float32Array }[] = [];
  let at = 1;
  for (const [index, [file, begin, told]] of SENTENCES.entries()) {
    // From times in the file to times in the talk. The first sentence begins at 0.3 and is laid at
    // 1, so the shift is 0.7 and "mister" lasts from 1 to 1.33.
    const shift = at - begin;
    for (const [, text = '', end] of told.matchAll(/(\w+) ([\d.]+)/g)) {
      if (text !== PAUSE) words.push({ text, at, end: Number(end) + shift });
      at = Number(end) + shift;
    }
    const sound = readSound(file).slice(Math.round(begin * RATE), Math.round((at - shift) * RATE));
    voices.push({ at: Math.round((begin + shift) * RATE), sound });
    // The pauses start over when there are fewer of them than sentences; an empty list gives none.
    at += pauses[index % pauses.length] ?? 0;
  }
  const level = levelOf(voices[0]?.sound ?? new Float32Array());
  // The first voice sets the level for the whole bed: 20 decibels make it a tenth of that. At
  // least a second of bed follows the last pause.
  const sound = makeBed(bed, Math.ceil(at + 1), level / 10 ** (decibels / 20));
  for (const voice of voices) {
    for (const [index, sample] of voice.sound.entries())
      sound[voice.at + index] = (sound[voice.at + index] ?? 0) + sample;
  }
  return { sound, words };
}

/** Keeps the pieces that it cuts. */
export function startCutter(ports: Partial<CutterPorts> = {}) {
  const pieces: Piece[] = [];
  let id = 0;
  // The given ports come last and win over these, so with a finished of its own a test gets no
  // pieces here.
  const cutter = createCutter({
    nextId: () => ++id,
    isJudged: false,
    shape: () => null,
    isDeaf: () => false,
    finished: (piece) => pieces.push(piece),
    wantsDraft: () => false,
    drafted() {},
    ...ports,
  });
  return { cutter, pieces };
}
