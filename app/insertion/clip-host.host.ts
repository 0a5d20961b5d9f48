import { reasonOf } from '../core/errors';
import { pause } from '../core/pause';
import { isRecord } from '../core/records';
import type { ClipRead } from './clip-host';
import { type ClipConnection, openClipboard, PLACES, watchCopies } from './clip-host-x11';

/**
 * Reads the X clipboard in a process of its own: the text is with the program that copied it, and that program may be
 * busy, or frozen, for as long as it likes.
 */

const USUAL_MS = 400;
const LEAST_MS = 50;
const LONGEST_NAP_MS = 5;

const tell = (message: object) => process.send?.(message, () => {});

let connection: ClipConnection | null = null;
let next = 0;
/** By place. */
const questions = new Map<number, { answer: ClipRead | null }>();
/** An owner need not hand the same clip over again and again. */
let known: { copies: number; answer: ClipRead } | null = null;

function hear(clipboard: ClipConnection): void {
  for (const { place, refused } of clipboard.answers()) {
    const question = questions.get(place);
    if (question) question.answer = refused ? { text: '' } : clipboard.take(place);
  }
}

async function ask(clipboard: ClipConnection, timeoutMs: number): Promise<ClipRead> {
  const place = next;
  next = (next + 1) % PLACES;
  const question: { answer: ClipRead | null } = { answer: null };
  questions.set(place, question);
  clipboard.ask(place);
  const end = Date.now() + timeoutMs;
  for (let nap = 1; !question.answer && Date.now() < end; nap = Math.min(LONGEST_NAP_MS, nap + 1)) {
    await pause(nap);
    hear(clipboard);
  }
  questions.delete(place);
  return question.answer ?? { text: null, timeout: true };
}

async function read(timeoutMs: unknown): Promise<ClipRead> {
  if (!connection) {
    connection = openClipboard();
    if (!connection) return { x: false };
    if (watchCopies(() => tell({ copied: true }))) tell({ watching: true });
  }
  if (!connection.hasOwner()) return { text: '' };
  // Whatever has come until now is late.
  hear(connection);
  const copies = connection.copies();
  if (known?.copies === copies) return known.answer;
  const answer = await ask(connection, Math.max(LEAST_MS, Number(timeoutMs) || USUAL_MS));
  // An empty answer may be a program that was not ready yet.
  if (answer.text || answer.large || answer.more) known = { copies, answer };
  return answer;
}

const operations: Record<string, (request: Record<string, unknown>) => unknown> = {
  'clip.read': ({ timeoutMs }) => read(timeoutMs),
  ping: () => ({ pid: process.pid }),
};

process.title = 'murvo-clipboard';
process.on('message', async (request: unknown) => {
  if (!isRecord(request) || request.id === undefined) return;
  const { id, op } = request;
  try {
    const operation = typeof op === 'string' && Object.hasOwn(operations, op) ? operations[op] : undefined;
    if (!operation) throw new Error(`no such operation: ${op}`);
    tell({ id, ok: true, result: await operation(request) });
  } catch (failure) {
    tell({ id, ok: false, error: reasonOf(failure) });
  }
});
// An orderly end would wait for the thread that waits for copies.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
tell({ ready: true, pid: process.pid });
