import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { codeOf, reasonOf } from '../core/errors';
import { pause } from '../core/pause';
import { isRecord } from '../core/records';
import type { Run, RunResult } from './contract';
import { run as runProgram } from './run';
import { createSlowPipe } from './slow-pipe';
import { askDefault, askJson, askList, NOTES, type SoundList, type SoundSteps } from './sound-steps';

/** A recorder or a player. */
export interface SoundProgram {
  /** The server tells of it with each stream. */
  pid?: number | undefined;
  /** False once it has ended, or no longer takes any sound. */
  isAlive(): boolean;
  /** To a player. What comes after its end is dropped. */
  write(sound: Uint8Array): void;
  /** A player still plays what it has. Nothing is told of its end. */
  finish(): void;
  /** At once, and nothing is told of it either. */
  stop(): void;
}

export interface SoundProgramOptions {
  heard?(sound: Buffer): void;
  /** Milliseconds between two readings. Left out: as the server has it, beside a call app some hundred times a second. */
  every?: number;
  /** By itself: a line for the log, and whether this computer lacks the program. */
  ended?(reason: string, missing: boolean): void;
}

export type SoundServer = ReturnType<typeof createSoundServer>;

/** Its answers are written in the person's language, commas in numbers included. "C.UTF-8" would not do. */
const ENGLISH = { LC_ALL: 'C' };
/** One answer, and all of them, at the quit. */
const HANGS_MS = 2000;
const SLOWEST_MS = 10_000;
const NOTHING: RunResult = { ok: false, stdout: '', stderr: '', error: null };
const ERROR_LETTERS = 400;

/**
 * The sound server (PulseAudio, or PipeWire in its place) through its commands. Now and then it answers with nothing:
 * null always means "no answer", and nothing may be changed on it.
 */
export function createSoundServer(run: Run = runProgram) {
  async function follow<Result>(steps: SoundSteps<Result>): Promise<Result> {
    let step = steps.next();
    while (!step.done) {
      if (typeof step.value === 'number') {
        await pause(step.value);
        step = steps.next(NOTHING);
      } else step = steps.next(await run(...commandOf(step.value), { env: ENGLISH }));
    }
    return step.value;
  }

  return {
    list: (what: SoundList): Promise<Record<string, unknown>[] | null> => follow(askList(what)),
    async info(): Promise<Record<string, unknown> | null> {
      const answer = await follow(askJson('info'));
      return isRecord(answer) ? answer : null;
    },
    defaultSink: () => follow(askDefault('sink')),
    defaultSource: () => follow(askDefault('source')),

    follow,
    /**
     * For the quit. A server that hangs is given up soon: what is left then fails. On a busy computer it is only slow, and
     * the person wants their sound back all the same.
     */
    followNow<Result>(steps: SoundSteps<Result>): Result {
      let until = Date.now() + SLOWEST_MS;
      let step = steps.next();
      while (!step.done) {
        const began = Date.now();
        const answer = doNow(step.value, Math.min(HANGS_MS, until - began));
        if (Date.now() - began >= HANGS_MS) until = began;
        step = steps.next(answer);
      }
      return step.value;
    },

    /**
     * Tells of every change, several at a time: "Event 'new' on sink-input #7". Gives the end of it. By itself it ends
     * with the server.
     */
    watch: (changed: (events: string) => void, ended?: () => void): (() => void) =>
      startSoundProgram('pactl', ['subscribe'], { heard: (events) => changed(String(events)), ended }, ENGLISH).stop,

    /** "parec", "pw-record" or "pacat". */
    start: (command: string, parameters: readonly string[], options: SoundProgramOptions = {}) =>
      startSoundProgram(command, parameters, options),
  };
}

const commandOf = (step: readonly string[]): [program: string, parameters: readonly string[]] =>
  step[0] === NOTES ? [NOTES, step.slice(1)] : ['pactl', step];

function doNow(step: readonly string[] | number, timeout: number): RunResult {
  if (timeout <= 0) return NOTHING;
  if (typeof step === 'number') {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, Math.min(step, timeout));
    return NOTHING;
  }
  const env = { ...process.env, ...ENGLISH };
  const { status, stdout, stderr } = spawnSync(...commandOf(step), { env, encoding: 'utf8', timeout });
  return { ok: status === 0, stdout: stdout ?? '', stderr: stderr ?? '', error: null };
}

function startSoundProgram(
  command: string,
  parameters: readonly string[],
  { heard, every, ended }: SoundProgramOptions,
  language: Record<string, string> = {},
): SoundProgram {
  let alive = true;
  let errors = '';
  const end = (reason: string, missing = false) => {
    if (!alive) return;
    alive = false;
    ended?.(reason, missing);
  };
  const failed = (failure: unknown) => {
    const missing = codeOf(failure) === 'ENOENT';
    end(missing ? `${command} is not on this computer` : `${command} failed: ${reasonOf(failure)}`, missing);
  };

  const take = (sound: Buffer) => {
    if (alive) heard?.(sound);
  };

  let child: ChildProcess | null = null;
  const slowly = every ? createSlowPipe(every, take) : null;
  try {
    child = spawn(command, parameters, {
      env: { ...process.env, ...language },
      stdio: [heard ? 'ignore' : 'pipe', slowly?.writer ?? (heard ? 'pipe' : 'ignore'), 'pipe'],
    });
  } catch (failure) {
    slowly?.end();
    // Its caller has to have it in hand first.
    queueMicrotask(() => failed(failure));
  }
  child?.on('error', failed);
  child?.stderr?.on('data', (text) => {
    errors = `${errors}${text}`.slice(-ERROR_LETTERS);
  });
  slowly?.handedOver();
  child?.stdout?.on('data', take);
  // A player that has gone would end this process with it.
  child?.stdin?.on('error', failed);
  child?.on('close', (code, signal) => {
    slowly?.end();
    const last = errors.trim().split('\n').at(-1);
    end(`${command} stopped (${signal ?? code})${last ? `: ${last}` : ''}`);
  });

  return {
    pid: child?.pid,
    isAlive: () => alive,
    write(sound) {
      if (alive) child?.stdin?.write(sound);
    },
    finish() {
      alive = false;
      child?.stdin?.end();
    },
    stop() {
      alive = false;
      child?.kill('SIGTERM');
    },
  };
}
