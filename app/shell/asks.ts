import { closeSync, constants, openSync, readSync, writeSync } from 'node:fs';
import type { Told } from './host';

/** The few questions whose answer the caller needs before it goes on. Null: nobody there to answer. */
export interface Asks {
  ask(question: { ask: string } & Record<string, unknown>): Told | null;
}

const ANSWER_WITHIN_MS = 1000;
const NAP_MS = 0.05;
const SLOW_MS = 300;

const isBusy = (error: unknown) => error instanceof Error && 'code' in error && error.code === 'EAGAIN';

/**
 * A pair of pipes of the host, answered there by a thread that does nothing else. `slow` hears of a question that held
 * this process up.
 */
export function createAsks(slow: (question: string, milliseconds: number) => void) {
  const sleeper = new Int32Array(new SharedArrayBuffer(4));
  const piece = Buffer.alloc(4096);
  /** `owed`: the answer to the last question has not come yet. */
  let pipes: { to: number; from: number; text: string; owed: boolean } | null = null;

  function close(): void {
    if (!pipes) return;
    closeSync(pipes.to);
    closeSync(pipes.from);
    pipes = null;
  }

  function readLine(answers: { from: number; text: string }, within: number): string | null {
    const end = performance.now() + within;
    while (!answers.text.includes('\n')) {
      try {
        const count = readSync(answers.from, piece);
        if (count === 0) throw new Error('the window host has gone');
        answers.text += piece.toString('utf8', 0, count);
      } catch (error) {
        if (!isBusy(error)) throw error;
        if (performance.now() >= end) return null;
        // A wait without turning the event loop: the answer takes a fraction of a millisecond.
        Atomics.wait(sleeper, 0, 0, NAP_MS);
      }
    }
    const length = answers.text.indexOf('\n') + 1;
    const line = answers.text.slice(0, length);
    answers.text = answers.text.slice(length);
    return line;
  }

  function ask(question: { ask: string } & Record<string, unknown>): Told | null {
    if (!pipes) return null;
    try {
      // A late answer must not be taken for the next one, nor be waited for again.
      if (pipes.owed && readLine(pipes, 0) === null) return null;
      const asked = performance.now();
      writeSync(pipes.to, `${JSON.stringify(question)}\n`);
      const line = readLine(pipes, ANSWER_WITHIN_MS);
      const took = Math.round(performance.now() - asked);
      if (took > SLOW_MS) slow(question.ask, took);
      pipes.owed = line === null;
      return line === null ? null : (JSON.parse(line) as Told);
    } catch {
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
      const reading = openSync(from, constants.O_RDONLY | constants.O_NONBLOCK);
      pipes = { to: writing, from: reading, text: '', owed: false };
      ask({ ask: 'hello' });
    },
  } satisfies Asks & Record<string, unknown>;
}
