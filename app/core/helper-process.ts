import { type ChildProcess, fork } from 'node:child_process';
import { createInterface } from 'node:readline';
import { isRecord } from './records';

export interface HelperPorts {
  /** What it runs: a built `*.host.ts`, which answers through `answerQuestions`. */
  script: string;
  args?: readonly string[];
  /** How long it may work on a question; 0: for ever. One that takes longer has hung the process, which is ended. */
  limitMs(op: string, details: object): number;
  /** What it tells without being asked, its "ready" first. */
  told?(message: Record<string, unknown>): void;
  /** A line of its output. Left out, nobody reads it. */
  wrote?(line: string): void;
}

export type HelperProcess = ReturnType<typeof createHelperProcess>;

interface Question {
  resolve(result: unknown): void;
  reject(failure: Error): void;
  timer: NodeJS.Timeout | undefined;
}

/**
 * A process of our own for work that may hang or crash. The first question starts it, and the next one does again after
 * it has ended: whatever it held is gone then, and `onExit` tells so.
 */
export function createHelperProcess({ script, args = [], limitMs, told, wrote }: HelperPorts) {
  let child: ChildProcess | null = null;
  /** Never used twice, so that a late answer meets nobody else's question. */
  let lastId = 0;
  let dueAt = 0;
  const questions = new Map<number, Question>();
  const exitListeners = new Set<(reason: string, why: string) => void>();

  function end(why: string): void {
    const ended = child;
    child = null;
    ended?.kill('SIGKILL');
    const open = [...questions.values()];
    questions.clear();
    for (const { reject, timer } of open) {
      clearTimeout(timer);
      reject(new Error(why));
    }
  }

  function lost(why: string, reason: string): void {
    end(why);
    for (const listener of [...exitListeners]) {
      try {
        listener(reason, why);
      } catch {
        // The others still have to learn of it.
      }
    }
  }

  function take(message: unknown): void {
    if (!isRecord(message)) return;
    if (typeof message.id !== 'number') {
      told?.(message);
      return;
    }
    const question = questions.get(message.id);
    questions.delete(message.id);
    clearTimeout(question?.timer);
    if (message.ok === true) question?.resolve(message.result);
    else question?.reject(new Error(String(message.error || 'failed')));
  }

  function start(): ChildProcess {
    const output = wrote ? 'pipe' : 'ignore';
    const made = fork(script, args, {
      execArgv: [],
      stdio: ['ignore', output, output, 'ipc'],
      // Pictures and sound come as they are.
      serialization: 'advanced',
    });
    const ended = (why: string, reason: string) => {
      if (child === made) lost(why, reason);
    };
    made.on('error', (failure) => ended(failure.message, failure.message));
    made.on('exit', (code, signal) => ended(`the process stopped (${signal ?? code})`, String(signal ?? code)));
    made.on('message', (message) => {
      if (child === made) take(message);
    });
    for (const stream of [made.stdout, made.stderr]) {
      if (stream && wrote) createInterface(stream).on('line', wrote);
    }
    return made;
  }

  /** It does one thing after another, so a short question behind a long one is timed from when its turn should come. */
  function timerFor(id: number, op: string, details: object): NodeJS.Timeout | undefined {
    const limit = limitMs(op, details);
    if (limit <= 0) return undefined;
    const now = performance.now();
    dueAt = (questions.size > 0 ? Math.max(now, dueAt) : now) + limit;
    const wait = dueAt - now;
    const hung = () => {
      if (!questions.has(id)) return;
      lost(`no answer to ${op} in ${Math.round(wait / 1000)} s - the process is stopped`, 'no answer');
    };
    return setTimeout(hung, wait).unref();
  }

  return {
    /** Fails with the process, and with what the helper says of a failure of its own. */
    ask: (op: string, details: object = {}): Promise<unknown> =>
      new Promise((resolve, reject) => {
        child ??= start();
        lastId += 1;
        const id = lastId;
        const timer = timerFor(id, op, details);
        questions.set(id, { resolve, reject, timer });
        const failed = (failure: Error | null) => {
          if (failure) take({ id, error: failure.message });
        };
        try {
          child.send({ ...details, id, op }, failed);
        } catch (failure) {
          failed(failure as Error);
        }
      }),
    running: () => child !== null,
    /** With the exit code or signal, or "no answer", and with what the questions fail with. Not after `stop`. */
    onExit(listener: (reason: string, why: string) => void): () => void {
      exitListeners.add(listener);
      return () => exitListeners.delete(listener);
    },
    /** What is still asked fails. */
    stop: () => end('stopped'),
  };
}
