import { answerQuestions } from '../core/helper-answers';
import { pause } from '../core/pause';
import { FORMS, HINT } from './clip-forms';
import type { ClipRead } from './clip-host';
import { type ClipConnection, type ClipData, openClipboard, PLACES } from './clip-host-x11';

/**
 * Reads the X clipboard in a process of its own: the text is with the program that copied it, and that program may be
 * busy, or frozen, for as long as it likes.
 */

const USUAL_MS = 400;
const LEAST_MS = 50;
const LONGEST_NAP_MS = 5;
/** Texts to look at, not documents. */
const MOST_TEXT = 256 * 1024;

const TEXT = 'UTF8_STRING';
const MOST_BYTES = 32 * 1024 * 1024;
const WHOLE_MS = 3000;
const LONGEST_SILENCE_MS = 5000;
const FORGET_MS = 10_000;

/** By form. */
type Clip = Record<string, Buffer>;
type Answer = Pick<ClipData, 'bytes' | 'cut'> | 'refusal';

interface Question {
  /** Which clip it is about. */
  copies: number;
  answer: Answer | null;
  mostBytes: number;
  /** Those that have come, of a clip that is coming piece by piece. */
  pieces: Buffer[] | null;
  lastHeardAt: number;
}

let connection: ClipConnection | null = null;
let next = 0;
/** By place. */
const questions = new Map<number, Question>();
/** An owner need not hand the same clip over again and again. */
let known: { copies: number; answer: ClipRead } | null = null;
let whole: { copies: number; clip: Promise<Clip | null> } | null = null;
/** The one that an insertion has taken the place of. */
let held: Clip | null = null;

function hear(clipboard: ClipConnection): void {
  for (const { place, what } of clipboard.answers()) {
    const question = questions.get(place);
    if (!question) continue;
    if (what === 'piece') takePiece(clipboard, place, question);
    else if (what === 'refusal') question.answer = what;
    else {
      const data = clipboard.take(place, question.mostBytes);
      if (data.inPieces) question.pieces = [];
      else question.answer = data;
    }
  }
}

function takePiece(clipboard: ClipConnection, place: number, question: Question): void {
  if (!question.pieces) return;
  const { bytes } = clipboard.take(place, MOST_BYTES);
  question.lastHeardAt = Date.now();
  const isLast = bytes.length === 0;
  if (!question.answer) {
    question.pieces.push(bytes);
    const all = Buffer.concat(isLast ? question.pieces : []);
    const cut = question.pieces.reduce((sum, piece) => sum + piece.length, 0) > question.mostBytes;
    if (isLast || cut) question.answer = { bytes: all, cut };
  }
  if (isLast) question.pieces = null;
  else if (question.answer) question.pieces = [];
}

/** Null: not in time. */
async function ask(
  clipboard: ClipConnection,
  form: string,
  timeoutMs: number,
  mostBytes: number,
): Promise<Answer | null> {
  const end = Date.now() + timeoutMs;
  const copies = clipboard.copies();
  // Simple programs serve one question at a time, and forget the first over a second.
  while (Date.now() < end && [...questions.values()].some((other) => other.copies === copies)) {
    await pause(1);
    hear(clipboard);
  }
  if (Date.now() >= end) return null;
  while (questions.size < PLACES && questions.has(next)) next = (next + 1) % PLACES;
  const place = next;
  next = (next + 1) % PLACES;
  const question: Question = { copies, answer: null, mostBytes, pieces: null, lastHeardAt: Date.now() };
  questions.set(place, question);
  clipboard.ask(place, form);
  for (let nap = 1; !question.answer && Date.now() < end; nap = Math.min(LONGEST_NAP_MS, nap + 1)) {
    await pause(question.pieces ? 1 : nap);
    hear(clipboard);
  }
  const { answer } = question;
  if (question.pieces) void fetchRest(clipboard, place, question);
  else questions.delete(place);
  return answer;
}

/** Until the last piece has been fetched, some programs serve nobody else either. */
async function fetchRest(clipboard: ClipConnection, place: number, question: Question): Promise<void> {
  question.answer ??= 'refusal';
  while (question.pieces && Date.now() - question.lastHeardAt < LONGEST_SILENCE_MS) {
    await pause(1);
    hear(clipboard);
  }
  if (question.pieces) clipboard.renew(place);
  questions.delete(place);
}

async function askText(clipboard: ClipConnection, timeoutMs: number): Promise<ClipRead> {
  const answer = await ask(clipboard, TEXT, timeoutMs, MOST_TEXT);
  if (answer === null) return { text: null, timeout: true };
  if (answer === 'refusal') return { text: '' };
  return answer.cut ? { text: null, more: true } : { text: answer.bytes.toString() };
}

async function takeAll(clipboard: ClipConnection): Promise<Clip | null> {
  const end = Date.now() + WHOLE_MS;
  const clip: Clip = {};
  let room = MOST_BYTES;
  const take = async (form: string) => {
    const answer = await ask(clipboard, form, end - Date.now(), room);
    return answer === null || answer === 'refusal' || answer.cut ? null : answer.bytes;
  };
  const targets = await take('TARGETS');
  if (!targets) return null;
  for (const form of [TEXT, HINT, ...FORMS].filter((each) => clipboard.isOffered(each, targets))) {
    const bytes = await take(form);
    if (!bytes) continue;
    clip[form] = bytes;
    room -= bytes.length;
  }
  return clip;
}

async function isSecret(clipboard: ClipConnection, timeoutMs: number): Promise<boolean> {
  const take = async (form: string) => {
    const answer = await ask(clipboard, form, timeoutMs, MOST_TEXT);
    return answer === 'refusal' ? undefined : answer?.bytes;
  };
  const targets = await take('TARGETS');
  return targets !== undefined && clipboard.isOffered(HINT, targets) && String(await take(HINT)) === 'secret';
}

function connected(): ClipConnection | null {
  connection ??= openClipboard();
  return connection;
}

async function read(timeoutMs: number, forHistory: boolean): Promise<ClipRead> {
  const clipboard = connected();
  if (!clipboard) return { x: false };
  if (!clipboard.hasOwner()) return { text: '' };
  // Whatever has come until now is late.
  hear(clipboard);
  if (forHistory && (await isSecret(clipboard, timeoutMs))) return { text: '' };
  const copies = clipboard.copies();
  if (known?.copies === copies) return known.answer;
  const answer = await askText(clipboard, timeoutMs);
  // An empty answer may be a program that was not ready yet.
  if (answer.text || answer.more) known = { copies, answer };
  return answer;
}

/** In all its forms. */
async function readWhole(): Promise<Clip | null> {
  const clipboard = connected();
  if (!clipboard?.hasOwner()) return null;
  hear(clipboard);
  const copies = clipboard.copies();
  if (whole?.copies !== copies) whole = { copies, clip: takeAll(clipboard).catch(() => null) };
  const mine = whole;
  const clip = await mine.clip;
  if (!clip && whole === mine) whole = null;
  // Copied over meanwhile, it may be half of either.
  return clipboard.copies() > copies ? null : clip;
}

async function hold(timeoutMs: number): Promise<{ held: boolean }> {
  const end = Date.now() + timeoutMs;
  const clip = await readWhole();
  // Nobody waits for it any more, and the one before may still have to be given back.
  if (Date.now() > end) return { held: false };
  whole = null;
  held = clip && Object.keys(clip).length > 0 ? clip : null;
  return { held: held !== null };
}

function giveHeld(): { clip: Clip | null } {
  const clip = held;
  setTimeout(() => {
    if (held === clip) held = null;
  }, FORGET_MS);
  return { clip };
}

answerQuestions('murvo-clipboard', {
  'clip.open': () => ({ x: connected() !== null }),
  'clip.read': ({ timeoutMs, forHistory }) =>
    read(Math.max(LEAST_MS, Number(timeoutMs) || USUAL_MS), forHistory === true),
  'clip.ahead': async () => ({ read: (await readWhole()) !== null }),
  'clip.hold': ({ timeoutMs }) => hold(Number(timeoutMs) || 0),
  'clip.held': giveHeld,
  ping: () => ({ pid: process.pid }),
});
