import type { HeardSpeech } from '../../models';
import { RATE } from '../../shared/sound';

/** A pause that long ends a piece which has run for the least. */
export const PAUSE_CUT_S = 0.55;
export const MIN_PIECE_S = 5;
/** Past this any breath ends it, so that nothing unheard grows without bound. */
export const MAX_PIECE_S = 28;
export const GUESS_PAUSE_S = 0.24;

const FRAME = 480;
const FRAME_S = FRAME / RATE;
const PAUSE_ANY_S = 0.3;
const GUESS_FRAMES = Math.round(GUESS_PAUSE_S / FRAME_S);
const GUESS_LEAST_S = 0.4;
/** How much of the quiet after the last word a guess takes along. */
const GUESS_PAD = 0.15 * RATE;
/** A frame is quiet under this level, or under this share of the voice's own. */
const QUIET_FLOOR = 0.0035;
const QUIET_SHARE = 0.07;
/** The voice's level halves after about 40 s with nothing louder. */
const FADE = 0.9995;
const ROOM_AT_FIRST = 30 * RATE;

export type Recognize = (samples: Float32Array) => Promise<Pick<HeardSpeech, 'text' | 'ms' | 'lang'>>;

type Hearing = ReturnType<Recognize>;

interface Piece {
  from: number;
  to: number;
  hearing: Hearing;
}

export interface LocalTakeResult {
  text: string;
  /** The language of all of it, where the recogniser names one. */
  lang?: string;
  /** From the end of the recording to the answer. */
  ms: number;
  seconds: number;
  pieces: number;
  /** The recogniser's own time, for all that it heard. */
  earMs: number;
}

export type LocalTake = ReturnType<typeof create>;

/**
 * A recording that this computer hears while it is spoken: piece by piece at the pauses. At a short pause and at the
 * key-up the rest is heard as a guess. When nothing more is said, the guess is the end of the text.
 */
export function create(recognize: Recognize, log: (line: string) => void = () => {}) {
  let buffer = new Float32Array(ROOM_AT_FIRST);
  let n = 0;
  let frames = 0;
  let loud = 0.02;
  /** Quiet frames in a row, up to now. */
  let quiet = 0;
  /** Behind the last sample of a voice. */
  let lastVoice = 0;
  /** Where the stretch begins that no piece has taken, and whether anything was said in it. */
  let from = 0;
  let voiced = false;
  const pieces: Piece[] = [];
  /** The recogniser hears one thing at a time. */
  let chain: Promise<unknown> = Promise.resolve();
  let busy = 0;
  let guess: Piece | null = null;
  let over = false;
  let heardMs = 0;

  function hear(start: number, end: number, now = false): Hearing {
    const samples = buffer.slice(start, end);
    busy += 1;
    const hearing = (now ? Promise.resolve() : chain).then(async () => {
      const heard = await recognize(samples);
      heardMs += heard.ms;
      return heard;
    });
    const done = () => {
      busy -= 1;
    };
    // A failure counts only where its words are needed: when the take is finished.
    const settled = hearing.then(done, done);
    if (!now) chain = settled;
    return hearing;
  }

  function guessUpTo(end: number): void {
    guess = { from, to: Math.ceil(end / FRAME) * FRAME, hearing: hear(from, end) };
  }

  /** Everything said since the last piece, if the guess holds it. */
  const wholeGuess = () => (guess && guess.from === from && lastVoice <= guess.to ? guess.hearing : null);

  function add(samples: Float32Array): void {
    if (n + samples.length > buffer.length) {
      const larger = new Float32Array(Math.max(2 * buffer.length, n + samples.length));
      larger.set(buffer.subarray(0, n));
      buffer = larger;
    }
    buffer.set(samples, n);
    n += samples.length;
  }

  function hasVoice(frame: Float32Array): boolean {
    let sum = 0;
    for (const sample of frame) sum += sample * sample;
    const rms = Math.sqrt(sum / FRAME);
    loud = Math.max(rms, loud * FADE);
    return rms > Math.max(QUIET_FLOOR, loud * QUIET_SHARE);
  }

  function lookAtFrame(end: number): void {
    if (hasVoice(buffer.subarray(end - FRAME, end))) {
      quiet = 0;
      lastVoice = end;
      voiced = true;
      return;
    }
    quiet += 1;
    if (!voiced) return;
    const pauseStart = end - quiet * FRAME;
    const pause = quiet * FRAME_S;
    const length = (pauseStart - from) / RATE;
    if ((pause >= PAUSE_CUT_S && length >= MIN_PIECE_S) || (pause >= PAUSE_ANY_S && length >= MAX_PIECE_S)) {
      cut(pauseStart + Math.floor(quiet / 2) * FRAME);
    } else if (quiet === GUESS_FRAMES && busy === 0 && length >= GUESS_LEAST_S && !wholeGuess()) {
      guessUpTo(Math.min(n, pauseStart + GUESS_PAD));
    }
  }

  function cut(at: number): void {
    pieces.push({ from, to: at, hearing: wholeGuess() ?? hear(from, at) });
    from = at;
    voiced = false;
    guess = null;
  }

  return {
    push(samples: Float32Array): void {
      if (over || samples.length === 0) return;
      add(samples);
      while ((frames + 1) * FRAME <= n) {
        frames += 1;
        lookAtFrame(frames * FRAME);
      }
    },

    /** The key went up: what is not heard yet is heard now, while the recording runs out. */
    up(): void {
      if (!over && voiced && busy === 0 && !wholeGuess()) guessUpTo(n);
    },

    /** Fails when a piece could not be heard. `again`: what has failed until now is heard once more. */
    async finish(again = false): Promise<LocalTakeResult> {
      over = true;
      const since = Date.now();
      // Beside a guess that the person has talked past: waiting for it would cost its whole length.
      if (voiced) pieces.push({ from, to: n, hearing: wholeGuess() ?? hear(from, n, guess?.from === from) });
      voiced = false;
      const heard = [];
      for (const piece of pieces) {
        if (again) piece.hearing = piece.hearing.catch(() => hear(piece.from, piece.to));
        heard.push(await piece.hearing);
      }
      const spoken = heard.filter((piece) => piece.text.trim());
      const [lang, ...others] = new Set(spoken.map((piece) => piece.lang));
      const text = spoken
        .map((piece) => piece.text.trim())
        .join(' ')
        .replace(/\s{2,}/g, ' ')
        .trim();
      const result: LocalTakeResult = {
        text,
        ms: Date.now() - since,
        seconds: n / RATE,
        pieces: pieces.length,
        earMs: heardMs,
      };
      if (lang && others.length === 0) result.lang = lang;
      log(
        `local take: ${result.seconds.toFixed(1)} s in ${result.pieces} piece(s), ${result.ms} ms after the stop` +
          ` (the ear worked ${heardMs} ms in all)`,
      );
      return result;
    },

    cancel(): void {
      over = true;
    },
    samples: () => buffer.slice(0, n),
    seconds: () => n / RATE,
  };
}
