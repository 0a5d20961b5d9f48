import { closeSync, constants, openSync, readSync, writeSync } from 'node:fs';
import type { Told } from './host';

/** The few questions whose answer the caller needs before it goes on. Null: nobody there to answer. */
export interface Asks {
  ask(question: { ask: string } & Record<string, unknown>): Told | null;
}

const ANSWER_WITHIN_MS = 1000;
const NAP_MS = 0.05;

const isBusy = (error: unknown) => error instanceof Error && 'code' in error && error.code === 'EAGAIN';

/** A pair of pipes of the host, answered there by a thread that does nothing else. */
export function createAsks() {
  const sleeper = new Int32Array(new SharedArrayBuffer(4));
  const piece = Buffer.alloc(4096);
  let pipes: { to: number; from: number } | null = null;

  function close(): void {
    if (!pipes) return;
    closeSync(pipes.to);
    closeSync(pipes.from);
    pipes = null;
  }

  function readLine(from: number): string {
    const end = performance.now() + ANSWER_WITHIN_MS;
    let text = '';
    while (!text.endsWith('\n')) {
      try {
        const count = readSync(from, piece);
        if (count === 0) throw new Error('the window host has gone');
        text += piece.toString('utf8', 0, count);
      } catch (error) {
        if (!isBusy(error) || performance.now() > end) throw error;
        // A wait without turning the event loop: the answer takes a fraction of a millisecond.
        Atomics.wait(sleeper, 0, 0, NAP_MS);
      }
    }
    return text;
  }

  function ask(question: { ask: string } & Record<string, unknown>): Told | null {
    if (!pipes) return null;
    try {
      writeSync(pipes.to, `${JSON.stringify(question)}\n`);
      return JSON.parse(readLine(pipes.from)) as Told;
    } catch {
      // Late answers would be taken for the next ones.
      close();
      return null;
    }
  }

  return {
    ask,
    close,
    /** With the process id of a host that has just come up and the two descriptors it named. */
    open(pid: number | undefined, descriptors: unknown): void {
      close();
      if (!pid || !Array.isArray(descriptors) || descriptors.length !== 2) return;
      const [to, from] = descriptors.map((descriptor) => `/proc/${pid}/fd/${Number(descriptor)}`);
      if (!to || !from) return;
      const writing = openSync(to, constants.O_WRONLY);
      pipes = { to: writing, from: openSync(from, constants.O_RDONLY | constants.O_NONBLOCK) };
      ask({ ask: 'hello' });
    },
  } satisfies Asks & Record<string, unknown>;
}
