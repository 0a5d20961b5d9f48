import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import { createStretcher, type Stretcher } from './stretch';

/** How a piece of a voice was made. */
export interface Making {
  /** Pieces of about 100 ms, wherever they end. Otherwise each is a clause. */
  stream?: boolean;
  /** The speed that the voice really used. */
  speed?: number;
}

export interface Voiced {
  samples: Float32Array;
  sampleRate: number;
  speed?: number;
}

export type Synth = (
  text: string,
  language: string,
  options: { speed?: number; onChunk?(samples: Float32Array, rate: number, how?: Making): void },
) => Promise<Voiced>;

/** A line that was read aloud. Times are on the clock of `now`. */
export interface ReadLine {
  text: string;
  lang: string;
  /** Seconds that its words took in the call; 0: not told. */
  srcS: number;
  speed: number;
  startAt: number;
  /** From the start of its making to its first sound. */
  firstMs: number;
  /** Seconds of voice. */
  dur: number;
  /** From the end of its words in the call to its first sound. */
  after?: number;
}

export interface PacingPorts {
  synth: Synth;
  /** At once, right behind what came before. */
  play(samples: Float32Array, rate: number): void;
  log(line: string): void;
  now?(): number;
  onRead?(line: ReadLine): void;
}

/** Voices read a little slower than people talk. */
export const BASE_SPEED = 1.05;
/** Past it a voice hardly gets shorter, and blurs. */
export const MAX_SPEED = 1.75;
/** With what the sound is made shorter afterwards. */
export const MAX_TOTAL = 1.85;
/** Of the time that its words took a line gets this much, less a part of what the voice is behind. */
const FIT = 0.92;
const CATCH_UP = 0.6;
const LEAST_TIME_S = 0.8;
/** Further behind, a line is let go: keeping up with the call matters more. */
export const SKIP_S = 6;
const SKIP_SHORT_S = 2.5;
const SHORT_LETTERS = 14;
/** What was said so long ago is only to be read: the call has gone on, and the service was away perhaps. */
const STALE_S = 20;
/** Less than this is not worth a stretch. */
const LEAST_STRETCH = 1.03;
/** How much a voice teaches of its pace. */
const LEARNT = 0.3;

const QUIET = 0.01;

/** Spaces and signs are its breath. */
const lettersIn = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

/** Seconds a letter, for a language whose voice was not heard yet. */
function usualPace(text: string): number {
  if (/[\u3040-\u30FF\u4E00-\u9FFF]/.test(text)) return 0.22;
  return /[\uAC00-\uD7AF]/.test(text) ? 0.16 : 0.083;
}

/** Without the quiet that a voice makes around its sound: a clause keeps 30 ms before it, and 70 ms behind. */
function trim(samples: Float32Array, rate: number, { end }: { end: boolean }): Float32Array {
  const isSound = (sample: number) => Math.abs(sample) >= QUIET;
  const first = samples.findIndex(isSound);
  if (first < 0) return new Float32Array();
  const from = Math.max(0, first - Math.round(rate * 0.03));
  return end ? samples.slice(from, samples.findLastIndex(isSound) + 1 + Math.round(rate * 0.07)) : samples.slice(from);
}

/** Reads lines aloud one after the other, each in about the time that its words took in the call. */
export function createPacing(ports: PacingPorts) {
  const { synth, play, now = () => performance.now(), onRead } = ports;
  const log = (line: string) => ports.log(`calls: ${line}`);
  /** Seconds a letter at speed 1, learnt for each language. */
  const paces = new Map<string, number>();
  /** When all that was handed to the player will have been heard. */
  let until = 0;
  /** Counts the stops: what was asked for before one is not heard behind it. */
  let generation = 0;
  let lines: Promise<void> = Promise.resolve();
  const stats = { read: 0, skipped: 0, speeds: [] as number[] };

  const behind = () => Math.max(0, until - now()) / 1000;

  /** A line on its way from the voice to the player. */
  function createReading(wanted: number, asked: number, isOver: () => boolean) {
    const began = now();
    let stretcher: Stretcher | null = null;
    let hasSound = false;
    let rate = 0;
    let laid = 0;
    let speed = 0;
    let startAt = 0;
    let firstMs = 0;

    function lay(samples: Float32Array): void {
      if (samples.length === 0) return;
      if (laid === 0) {
        firstMs = Math.round(now() - began);
        startAt = Math.max(now(), until);
      }
      laid += samples.length;
      play(samples, rate);
      until = Math.max(now(), until) + (samples.length / rate) * 1000;
    }

    return {
      hasSound: () => hasSound,
      take(samples: Float32Array, sampleRate: number, how: Making = {}): void {
        if (isOver()) return;
        // The pauses inside a streamed voice are its own.
        const sound = how.stream && hasSound ? samples : trim(samples, sampleRate, { end: !how.stream });
        if (sound.length === 0) return;
        if (!hasSound) {
          hasSound = true;
          rate = sampleRate;
          speed = how.speed || asked;
          const missing = wanted / speed;
          if (missing > LEAST_STRETCH) stretcher = createStretcher(rate, missing);
        }
        lay(stretcher?.push(sound) ?? sound);
      },
      /** Null when nothing was to be heard. `told`: the speed that the voice says it had. */
      end(told = speed) {
        if (isOver()) return null;
        if (stretcher) lay(stretcher.flush());
        if (laid === 0) return null;
        return { dur: laid / rate, speed: told * (stretcher?.speed ?? 1), startAt, firstMs };
      },
    };
  }

  async function read(text: string, lang: string, srcS: number, endedAt: number, isOver: () => boolean) {
    const late = behind();
    const letters = lettersIn(text);
    if (late > SKIP_S || (late > SKIP_SHORT_S && letters <= SHORT_LETTERS)) {
      stats.skipped += 1;
      log(`a line not read aloud (${late.toFixed(1)} s behind, ${letters} letters)`);
      return;
    }
    const age = endedAt > 0 ? (now() - endedAt) / 1000 : 0;
    if (age > STALE_S) {
      stats.skipped += 1;
      log(`a line not read aloud (said ${age.toFixed(0)} s ago)`);
      return;
    }
    const foreseen = letters * (paces.get(lang) ?? usualPace(text));
    const given = Math.max(LEAST_TIME_S, (srcS > 0 ? srcS : foreseen) * FIT - late * CATCH_UP);
    const wanted = Math.max(BASE_SPEED, Math.min(MAX_TOTAL, foreseen / given));
    const asked = Math.min(MAX_SPEED, wanted);

    const reading = createReading(wanted, asked, isOver);
    const whole = await synth(text, lang, { speed: asked, onChunk: reading.take });
    if (!reading.hasSound()) reading.take(whole.samples, whole.sampleRate, { speed: whole.speed });
    const done = reading.end(whole.speed);
    if (!done) return;

    const { dur, speed, startAt, firstMs } = done;
    const pace = (dur * speed) / letters;
    const known = paces.get(lang);
    paces.set(lang, known === undefined ? pace : known + LEARNT * (pace - known));
    stats.read += 1;
    stats.speeds.push(speed);
    const after = endedAt > 0 ? startAt - endedAt : undefined;
    log(
      [
        `read aloud - ${dur.toFixed(1)} s of voice for ${srcS.toFixed(1)} s said, ×${speed.toFixed(2)}`,
        ...(after === undefined ? [] : [`began ${(after / 1000).toFixed(2)} s after its words ended`]),
        `the first sound in ${firstMs} ms`,
        ...(late > 0.05 ? [`${late.toFixed(1)} s behind`] : []),
      ].join(', '),
    );
    quietly(() => onRead?.({ text, lang, srcS, speed, startAt, firstMs, dur, after }));
  }

  return {
    /** `srcS`: seconds that its words took in the call. `endedAt`: when they ended. 0: not told. */
    line(said: string, lang: string, srcS = 0, { endedAt = 0 }: { endedAt?: number } = {}): void {
      const text = said.trim();
      if (lettersIn(text) === 0) return;
      const asked = generation;
      const isOver = () => asked !== generation;
      lines = lines.then(async () => {
        try {
          if (!isOver()) await read(text, lang, srcS, endedAt, isOver);
        } catch (failure) {
          log(`a line not read aloud (${reasonOf(failure)})`);
        }
      });
    },
    /** Nothing that waits or is being made is played any more. */
    stop(): void {
      generation += 1;
      until = 0;
    },
    /** Seconds of voice that the player still has. */
    behind,
    stats: () => ({ ...stats, speeds: [...stats.speeds], spc: Object.fromEntries(paces) }),
  };
}
