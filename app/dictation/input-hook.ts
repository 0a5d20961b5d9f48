import { type ChildProcess, fork } from 'node:child_process';
import { isRecord } from '../core/records';

/**
 * `at` is the moment of the move itself, on the steady clock: this process may be busy when it hears of it. `madeUp`: a
 * program has sent it, this one or another.
 */
export type HookInput = { at: number; madeUp?: boolean } & (
  | { input: 'keydown'; key: 'left' | 'right' }
  | { input: 'keyup'; key: 'left' | 'right' }
  | { input: 'mousedown'; button: number }
  | { input: 'mouseup'; button: number }
  /** Something else was pressed. What it was stays in the hook. */
  | { input: 'press' }
);

/** All that the hook's process ever sends. */
export type HookMessage = HookInput | { listening: true } | { failed: string } | { alive: true } | { log: string };

export interface InputHookPorts {
  /** What its process runs. */
  script: string;
  /** "x11", "wayland" ... */
  session(): string;
  heard(input: HookInput): void;
  /** The side button that no window is to get. */
  ownButton(): number | null;
  /** It had been listening, and no longer does. */
  ended(reason: string): void;
  log(line: string): void;
}

const START_WITHIN_MS = 5000;
/** Checks in a row without an answer; after a night's sleep the first one may be early. */
const MISSED_CHECKS = 2;

/** The global key and mouse hook. Its process may crash or hang: this one only ever hears of it. */
export function createInputHook(ports: InputHookPorts) {
  let current: { process: ChildProcess; end(reason: string): void } | null = null;
  let listening = false;
  let missed = 0;
  let starting: Promise<string | null> | null = null;

  function take(message: unknown, started: () => void, end: (reason: string) => void): void {
    if (!isRecord(message)) return;
    missed = 0;
    if (message.listening === true) started();
    else if (typeof message.failed === 'string') end(message.failed);
    else if (typeof message.log === 'string') ports.log(message.log);
    else if (isInput(message)) ports.heard(message);
  }

  /** The process answers each time. */
  const followButton = () => current?.process.send({ ownButton: ports.ownButton() }, () => {});

  const launch = () =>
    new Promise<string | null>((resolve) => {
      const made = fork(ports.script, [ports.session()], {
        execArgv: [],
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      });
      const end = (reason: string) => {
        if (current?.process !== made) return;
        clearTimeout(late);
        const listened = listening;
        current = null;
        listening = false;
        made.kill('SIGKILL');
        resolve(reason);
        if (listened) ports.ended(reason);
      };
      const late = setTimeout(() => end('it does not start'), START_WITHIN_MS);
      const started = () => {
        clearTimeout(late);
        listening = true;
        missed = 0;
        followButton();
        resolve(null);
      };
      current = { process: made, end };
      made.on('error', (failure) => end(failure.message));
      made.on('exit', (code, signal) => end(signal ?? `code ${code}`));
      made.on('message', (message: unknown) => {
        if (current?.process === made) take(message, started, end);
      });
    });

  return {
    running: () => listening,

    /** Null once it listens, else the reason why it does not. */
    start(): Promise<string | null> {
      if (listening) return Promise.resolve(null);
      starting ??= launch().finally(() => {
        starting = null;
      });
      return starting;
    },

    /** From now on every press matters again; after a while the process keeps them to itself. */
    countPresses(): void {
      current?.process.send('count', () => {});
    },

    /** It may be another one now. */
    followButton,

    /** Now and then: a process that hangs is ended, as if it had crashed. */
    check(): void {
      if (!current || !listening) return;
      if (missed >= MISSED_CHECKS) {
        current.end('no answer');
        return;
      }
      missed += 1;
      followButton();
    },

    stop(): void {
      listening = false;
      current?.end('stopped');
    },
  };
}

function isInput(message: Record<string, unknown>): message is HookInput & Record<string, unknown> {
  const { input, key, button, at } = message;
  if (typeof at !== 'number') return false;
  if (input === 'press') return true;
  if (input === 'keydown' || input === 'keyup') return key === 'left' || key === 'right';
  return (input === 'mousedown' || input === 'mouseup') && typeof button === 'number';
}
