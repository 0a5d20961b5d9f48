import type { Verdict } from '../../models/hosts/second-thoughts';
import { RATE } from '../../shared/sound';
import { levelOf } from '../samples';

/** Samples that a detector of speech judges at once. */
export const WINDOW = 512;

/** The smallest stretch of sound that counts as voice or as quiet. */
export const FRAME = 480;
const seconds = (frames: number) => (frames * FRAME) / RATE;
const samplesIn = (time: number) => Math.round(time * RATE);

export interface Lengths {
  /** This much quiet ends a piece. */
  pauseEnd: number;
  /** From here on a piece ends between two words. */
  softMax: number;
  /** And from here on wherever its second half is quietest. */
  hardMax: number;
}

interface Manner extends Lengths {
  /** What a piece takes along before its first voiced frame. */
  preRoll: number;
  /** With less voice than this a piece is a click or a cough. */
  leastVoice: number;
  /** For so many frames a voice that has ended still counts as one. */
  late: number;
}
const BY_LOUDNESS: Manner = { pauseEnd: 0.45, softMax: 4.5, hardMax: 7.5, preRoll: 0.25, leastVoice: 0.3, late: 0 };
/**
 * It hears gaps between words, where loudness alone would also take the middle of a word for one. It takes no click for
 * a voice, but notices one up to a third of a second late: of a short "yes" two frames are left by then.
 */
const BY_DETECTOR: Manner = { pauseEnd: 0.36, softMax: 3, hardMax: 9, preRoll: 0.5, leastVoice: 0.06, late: 8 };

/** What a piece takes along behind its last voiced frame, and the next one at most from before that. */
const TAIL = samplesIn(0.2);
const OVERLAP = samplesIn(0.25);
/** No cut leaves a piece shorter than this. */
const LEAST_PIECE = samplesIn(1.2);
const LEAST_DRAFT_VOICE_S = 0.5;
const MOST_QUIET_HELD = samplesIn(2);
const ROOM_AT_FIRST = samplesIn(20);

/** A detector tells of a gap when that is nearly over: the frames before its word for it. */
const GAP_LOOK = 4;
/** The middle of a "t" is as quiet as a gap between two words, but not for as long: frames on each side count too. */
const AROUND = 5;
const DIP_SHARE = 0.25;

/** By loudness a frame is quiet under this level, under this share of the voices' own, or near what plays below them. */
const QUIET_LEVEL = 0.003;
const QUIET_SHARE = 0.05;
const OVER_FLOOR = 2.8;
const FADE = 0.9995;
const FLOOR_RISE = 1.0015;
const LEAST_FLOOR = 0.00001;
/** Nothing can be heard in it, whatever the detector says. */
export const DEAD_LEVEL = 0.00005;

/** Times are in seconds from the first sample. */
export interface Piece {
  id: number;
  samples: Float32Array;
  at: number;
  end: number;
  /** It was cut while the voice went on. */
  cont: boolean;
}

export interface CutterPorts {
  nextId(): number;
  /** A detector judges the sound. */
  isJudged: boolean;
  /** Lengths in place of the usual ones. */
  shape(): Partial<Lengths> | null;
  /** The sound counts as quiet now. */
  isDeaf(): boolean;
  finished(piece: Piece): void;
  /** With the seconds since the open piece's last draft. */
  wantsDraft(since: number): boolean;
  drafted(piece: Piece): void;
}

interface Frame {
  level: number;
  /** What the detector says. */
  speech?: boolean;
  /** And takes back what it said last. */
  isTakenBack?: boolean;
}

interface Phrase {
  id: number;
  start: number;
  firstFrame: number;
  frames: Frame[];
  /** The voice in its first frames was still the last piece's. */
  notItsOwn: number;
  voiced: number;
  /** Of that, since it was last quiet. */
  lately: number;
  quiet: number;
  lastVoice: number;
  draftedTo: number | null;
  /** It ended because nobody was to listen any more: a scrap of it may be somebody else. */
  wasDeaf: boolean;
}

export type Cutter = ReturnType<typeof createCutter>;

/** Cuts sound into spoken pieces while it plays: at pauses, and in long speech between two words. */
export function createCutter(ports: CutterPorts) {
  let isJudged = ports.isJudged;
  let manner = isJudged ? BY_DETECTOR : BY_LOUDNESS;
  /** Positions count from the first sample of all. The buffer holds those from `base` to `end`. */
  let buffer = new Float32Array(ROOM_AT_FIRST);
  let base = 0;
  let end = 0;
  let looked = 0;
  let judged = 0;
  /** For the windows behind which frames still have to be looked at. */
  const speech: Verdict[] = [];
  /** Where the sound counts as quiet: as it came in, however late it is looked at. */
  let deaf: { from: number; to: number }[] = [];
  let loud = 0.02;
  let floor = QUIET_LEVEL;
  let lastVoice = 0;
  /** Frames since anything at all was to be heard. */
  let dead = 0;
  let phrase: Phrase | null = null;

  function append(samples: Float32Array): void {
    if (ports.isDeaf()) deaf.push({ from: end, to: end + samples.length });
    const held = end - base;
    if (held + samples.length > buffer.length) {
      const larger = new Float32Array(Math.max(2 * buffer.length, held + samples.length));
      larger.set(buffer.subarray(0, held));
      buffer = larger;
    }
    buffer.set(samples, held);
    end += samples.length;
  }

  const slice = (from: number, to: number) => buffer.slice(Math.max(0, from - base), Math.max(0, to - base));

  function letGo(before: number): void {
    if (before <= base) return;
    buffer.copyWithin(0, before - base, end - base);
    base = before;
  }

  /** In it, or so shortly before that a detector tells of it only now. */
  const wasSpeech = ({ speech, level }: Frame) =>
    speech ?? level > Math.max(QUIET_LEVEL, loud * QUIET_SHARE, floor * OVER_FLOOR);

  function measure(start: number): Frame {
    const level = levelOf(buffer.subarray(start - base, start - base + FRAME));
    loud = Math.max(level, loud * FADE);
    floor = level < floor ? Math.max(level, LEAST_FLOOR) : Math.min(floor * FLOOR_RISE, loud);
    dead = level > DEAD_LEVEL ? 0 : dead + 1;
    if (!isJudged) return { level };
    const window = Math.floor((start + FRAME / 2) / WINDOW);
    const verdict = speech[window - judged / WINDOW + speech.length];
    return { level, speech: dead <= manner.late && verdict === true, isTakenBack: verdict === null };
  }

  function pieceOf({ id, start }: Phrase, to: number, cont = false): Piece {
    return { id, samples: slice(start, to), at: start / RATE, end: to / RATE, cont };
  }

  function finish(ended: Phrase, to: number, cont: boolean): void {
    const { leastVoice } = ended.wasDeaf ? BY_LOUDNESS : manner;
    if (seconds(ended.voiced) >= leastVoice) ports.finished(pieceOf(ended, to, cont));
  }

  function close(open: Phrase, at: number): void {
    const to = Math.min(at, open.lastVoice + TAIL);
    phrase = null;
    finish(open, to, false);
    letGo(to - OVERLAP);
  }

  /** The voice goes on: what is behind the cut is the start of the next piece. */
  function cut(open: Phrase, at: number): void {
    finish(open, at, true);
    const taken = Math.max(0, Math.ceil((at - open.firstFrame) / FRAME));
    const frames = open.frames.slice(taken);
    phrase = {
      id: ports.nextId(),
      start: at,
      firstFrame: open.firstFrame + taken * FRAME,
      frames,
      notItsOwn: manner.late,
      voiced: frames.slice(manner.late).filter(wasSpeech).length,
      lately: 0,
      quiet: open.quiet,
      lastVoice: Math.max(at, open.lastVoice),
      draftedTo: null,
      wasDeaf: false,
    };
    letGo(at);
  }

  const middleOf = (open: Phrase, index: number) => open.firstFrame + index * FRAME + FRAME / 2;

  /** In its last frames. */
  function quietest({ frames, firstFrame, start }: Phrase, look: number): number {
    const first = Math.max(0, frames.length - look);
    const loudness = frames.slice(first).map((_, index) => loudnessAround(frames, first + index));
    const best = first + loudness.lastIndexOf(Math.min(...loudness));
    return Math.max(firstFrame + best * FRAME + FRAME / 2, start + LEAST_PIECE);
  }

  /** Between two words, two frames ago. */
  function dip(open: Phrase): number | null {
    const index = open.frames.length - 3;
    const level = levelAt(open, index);
    if (index < 2 || middleOf(open, index) < open.start + LEAST_PIECE) return null;
    if ([-2, -1, 1, 2].some((step) => levelAt(open, index + step) < level)) return null;
    const levels = open.frames.map((frame) => frame.level).sort((a, b) => a - b);
    const median = levels[Math.floor(levels.length / 2)] ?? 0;
    return level < DIP_SHARE * median ? middleOf(open, index) : null;
  }

  /** Null while it may go on. */
  function placeToCut(open: Phrase, to: number, voiced: boolean): number | null {
    const length = to - open.start;
    if (length < samplesIn(manner.softMax)) return null;
    const gap = isJudged ? !voiced && quietest(open, GAP_LOOK + open.quiet) : dip(open);
    if (gap) return gap;
    return length < samplesIn(manner.hardMax) ? null : quietest(open, Math.floor(open.frames.length / 2));
  }

  function offerDraft(open: Phrase, to: number): void {
    if (seconds(open.voiced) < LEAST_DRAFT_VOICE_S) return;
    const since = open.draftedTo === null ? Number.POSITIVE_INFINITY : (to - open.draftedTo) / RATE;
    if (!ports.wantsDraft(since)) return;
    open.draftedTo = to;
    ports.drafted(pieceOf(open, to));
  }

  function open(start: number, frame: Frame): void {
    phrase = {
      id: ports.nextId(),
      start: Math.max(base, start - samplesIn(manner.preRoll)),
      firstFrame: start,
      frames: [frame],
      notItsOwn: 0,
      voiced: 1,
      lately: 1,
      quiet: 0,
      lastVoice: start + FRAME,
      draftedTo: null,
      wasDeaf: false,
    };
  }

  function lookAt(start: number): void {
    const to = start + FRAME;
    const isDeaf = deaf.some((stretch) => stretch.from < to && stretch.to > start);
    const frame = measure(start);
    const speaks = !isDeaf && wasSpeech(frame);
    const voiced = speaks && frame.level > DEAD_LEVEL;
    if (voiced) lastVoice = to;
    if (!phrase) {
      if (speaks) open(start, frame);
      else if (end - base > MOST_QUIET_HELD) letGo(to - samplesIn(manner.preRoll));
      return;
    }

    phrase.frames.push(frame);
    phrase.wasDeaf ||= isDeaf;
    if (speaks && phrase.frames.length > phrase.notItsOwn) {
      phrase.voiced += 1;
      phrase.lately += 1;
    }
    if (!speaks) {
      if (frame.isTakenBack) phrase.voiced -= phrase.lately;
      phrase.lately = 0;
    }
    if (voiced) {
      phrase.quiet = 0;
      phrase.lastVoice = to;
    } else phrase.quiet += 1;
    if (phrase.quiet * FRAME >= samplesIn(manner.pauseEnd)) {
      close(phrase, to);
      return;
    }
    const place = placeToCut(phrase, to, voiced);
    if (place !== null) cut(phrase, place);
    else if (voiced) offerDraft(phrase, to);
  }

  function reshape(): void {
    const usual = isJudged ? BY_DETECTOR : BY_LOUDNESS;
    const { pauseEnd, softMax, hardMax } = ports.shape() ?? {};
    const given = (length: number | undefined, otherwise: number) => (length && length > 0 ? length : otherwise);
    manner = { ...usual, pauseEnd: given(pauseEnd, usual.pauseEnd), softMax: given(softMax, usual.softMax) };
    manner.hardMax = Math.max(given(hardMax, usual.hardMax), manner.softMax + 1);
  }

  function look(): void {
    reshape();
    const to = isJudged ? judged : end;
    for (; looked + FRAME <= to; looked += FRAME) lookAt(looked);
    deaf = deaf.filter((stretch) => stretch.to > looked);
    const past = Math.floor((looked + FRAME / 2) / WINDOW) - (judged / WINDOW - speech.length);
    if (past > 0) speech.splice(0, past);
  }

  return {
    /** The next samples. With a detector they wait for its judgement. */
    push(samples: Float32Array): void {
      append(samples);
      if (!isJudged) look();
    },
    /** All whole windows that wait for it, when they are that many. */
    unjudged(least: number): Float32Array {
      const waiting = isJudged ? Math.floor((end - judged) / WINDOW) : 0;
      return waiting < least ? new Float32Array() : slice(judged, judged + waiting * WINDOW);
    },
    /** Whether somebody speaks in each of the next windows. */
    judge(windows: readonly Verdict[]): void {
      speech.push(...windows);
      judged += windows.length * WINDOW;
      look();
    },
    /** The detector is lost: from here on loudness decides. */
    goOnByLoudness(): void {
      isJudged = false;
      look();
    },
    /** What is being said is a piece too. */
    end(): void {
      if (phrase) close(phrase, end);
    },
    seconds: () => end / RATE,
    quietS: () => (looked - lastVoice) / RATE,
    isTalking: () => phrase !== null,
  };
}

const levelAt = (phrase: Phrase, index: number) => phrase.frames[index]?.level ?? Number.POSITIVE_INFINITY;

/** Of a frame, and a little less of each one further away. */
function loudnessAround(frames: readonly Frame[], index: number): number {
  let sum = 0;
  let weights = 0;
  for (let away = -AROUND; away <= AROUND; away++) {
    const frame = frames[index + away];
    if (!frame) continue;
    const weight = AROUND + 1 - Math.abs(away);
    sum += weight * Math.log(frame.level + LEAST_FLOOR);
    weights += weight;
  }
  return sum / weights;
}
