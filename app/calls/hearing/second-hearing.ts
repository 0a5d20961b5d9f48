import { reasonOf } from '../../core/errors';
import { pause } from '../../core/pause';
import { RATE } from '../../shared/sound';
import { ask } from '../ask';
import { joinSamples } from '../samples';
import type { HeardPiece } from './ear-queue';

/** What a stretch of lines says now that it was heard as a whole. */
export interface CallFix {
  /** The call that it belongs to. */
  tag: string;
  ids: number[];
  id: number;
  at: number;
  end: number;
  text: string;
  /** What it replaces. */
  live: string;
  /** Its sentences, each with its share of the time. */
  parts: { at: number; end: number; text: string; trans: string; same: boolean }[];
}

export interface SecondHearingPorts {
  /** By the best ear that there is. */
  recognize(samples: Float32Array): Promise<{ text?: string }>;
  /** Null: not translated. `same`: it is in the person's language already. */
  translate(text: string): Promise<{ text: string; same?: boolean } | null>;
  /** Ear and translator are not needed for the live lines now. */
  free(): boolean;
  onFix(fix: CallFix): void;
  log(line: string): void;
}

type Part = Extract<HeardPiece, { samples: Float32Array }>;

interface Stretch {
  tag: string;
  parts: Part[];
  since: number;
}

/** With this much sound a stretch is heard even while the voice goes on. */
const MAX_STRETCH_S = 14;
const LOOK_AGAIN_MS = 400;
const WAIT_MAX_MS = 15 * 60_000;
/** A hearing far shorter or longer than the live text does not hold the same words. */
const FIX_MIN = 0.55;
const FIX_MAX = 1.8;
/** A word that was cut in two has a hyphen at one end, and nothing beside it. */
const CUT_WORD = /\p{L}-(?:$| )|(?:^|\s)-\p{L}/u;

const QUOTED = /^[«"“„'].*[»"”'“]$/su;
const QUOTE = /^[«"“„']/u;
const SENTENCE_END = /(?<=[.!?…])\s+|(?<=[。！？])/u;

const plain = (text: string) => text.replace(/\s+/g, ' ').trim();
const tenths = (time: number) => Math.round(time * 10) / 10;

/** The sentences of a text, each with the share of the time that its length gives it. */
function share(text: string, at: number, end: number) {
  const sentences = text.split(SENTENCE_END).flatMap((sentence) => sentence.trim() || []);
  const total = Math.max(1, sentences.join('').length);
  let before = 0;
  return sentences.map((sentence) => {
    const from = before;
    before += sentence.length;
    const timeOf = (letters: number) => tenths(at + ((end - at) * letters) / total);
    return { at: timeOf(from), end: timeOf(before), text: sentence };
  });
}

/**
 * Puts right what live lines got wrong because each piece was heard without its neighbours: once the speaker has paused,
 * all between two pauses is heard again as a whole.
 */
export function createSecondHearing(ports: SecondHearingPorts) {
  const log = (line: string) => ports.log(`calls fix: ${line}`);
  let open: Omit<Stretch, 'since'> | null = null;
  let queue: Stretch[] = [];
  let isBusy = false;
  /** Counts the stops. */
  let generation = 0;

  function close(): void {
    const closed = open;
    open = null;
    if (!closed || (closed.parts.length < 2 && !closed.parts.some(({ text }) => CUT_WORD.test(text)))) return;
    queue.push({ ...closed, since: performance.now() });
    void hearAll();
  }

  async function hearAll(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    while (queue.length > 0) {
      // Minutes of sound, while somebody talks on and on.
      queue = queue.filter(({ since }) => performance.now() - since <= WAIT_MAX_MS);
      const [stretch] = ask(ports.free, true) ? queue : [];
      if (!stretch) {
        await pause(LOOK_AGAIN_MS);
        continue;
      }
      await hearAgain(stretch).catch((failure) => log(`not heard again (${reasonOf(failure)})`));
      queue = queue.filter((waiting) => waiting !== stretch);
    }
    isBusy = false;
  }

  /** The text in place of the live one, when it can be believed. */
  function check(heard: string, live: string): string | null {
    const text = QUOTED.test(heard) && !QUOTE.test(live) ? heard.slice(1, -1).trim() : heard;
    const ratio = text.length / Math.max(1, live.length);
    if (!text || ratio < FIX_MIN || ratio > FIX_MAX) {
      log(`kept as heard live (${text ? `×${ratio.toFixed(2)}` : 'nothing'} of its length)`);
      return null;
    }
    return text === live ? null : text;
  }

  async function hearAgain({ tag, parts: pieces }: Stretch): Promise<void> {
    const [first] = pieces;
    const last = pieces.at(-1);
    if (!first || !last) return;
    const mine = generation;
    const began = Date.now();
    const live = plain(pieces.map(({ text }) => text).join(' '));
    const { text: heard = '' } = await ports.recognize(joinSamples(pieces.map(({ samples }) => samples)));
    const text = mine === generation && check(plain(heard), live);
    if (!text) return;

    const parts: CallFix['parts'] = [];
    for (const sentence of share(text, first.at, last.end)) {
      const translation = await ports.translate(sentence.text).catch(() => null);
      if (mine !== generation) return;
      const same = translation?.same ?? false;
      parts.push({ ...sentence, trans: same ? '' : (translation?.text ?? ''), same });
    }
    log(`${pieces.length} pieces heard again as ${parts.length} sentence(s) in ${Date.now() - began} ms`);
    ports.onFix({ tag, ids: pieces.map(({ id }) => id), id: first.id, at: first.at, end: last.end, text, live, parts });
  }

  return {
    /** Every finished piece of a call, with the call's name. */
    piece(piece: HeardPiece, tag: string): void {
      const last = open?.parts.at(-1);
      // The rest of a sentence that was cut may be too short for a piece.
      const isBehindPause = last && piece.samples && piece.at > last.end;
      if (open?.tag !== tag || isBehindPause) close();
      open ??= { tag, parts: [] };
      // One without words ends a stretch all the same.
      if (piece.samples && piece.text) open.parts.push(piece);
      const length = open.parts.reduce((sum, { samples }) => sum + samples.length, 0);
      if (!piece.cont || length >= MAX_STRETCH_S * RATE) close();
    },
    /** Something of this call waits, or is being heard. */
    has: (tag: string): boolean => queue.some((stretch) => stretch.tag === tag),
    /** Nothing more comes for now. */
    flush: close,
    /** Nothing that waits or is being heard comes out any more. */
    stop(): void {
      generation += 1;
      open = null;
      queue = [];
    },
  };
}
