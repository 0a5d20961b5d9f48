import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { codeOf, reasonOf } from '../core/errors';
import { pause } from '../core/pause';
import { isRecord } from '../core/records';
import type { Run, RunResult } from './contract';
import { run as runProgram } from './run';

/** Sinks play and sources record. A short list has little more than names and numbers, but comes sooner. */
export type SoundList = 'sinks' | 'short sinks' | 'sources' | 'short sources' | 'sink-inputs' | 'source-outputs';

export interface SoundModule {
  index: number;
  name: string;
  /** As they were given: "sink_name=speakers rate=48000". */
  arguments: string;
}

/** A recorder or a player. */
export interface SoundProgram {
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
  /** By itself: a line for the log, and whether this computer lacks the program. */
  ended?(reason: string, missing: boolean): void;
}

export type SoundServer = ReturnType<typeof createSoundServer>;

/** Its answers are written in the person's language, commas in numbers included. "C.UTF-8" would not do. */
const ENGLISH = { LC_ALL: 'C' };
const AT_ONCE_MS = 2000;
const TRIES = 3;
const BETWEEN_TRIES_MS = 120;
const ERROR_LETTERS = 400;

/**
 * The sound server (PulseAudio, or PipeWire in its place) through its commands. Now and then it answers with nothing:
 * null always means "no answer", and nothing may be changed on it.
 */
export function createSoundServer(run: Run = runProgram) {
  const pactl = (...parameters: string[]): Promise<RunResult> => run('pactl', parameters, { env: ENGLISH });

  async function json(...parameters: string[]): Promise<unknown> {
    const { ok, stdout } = await pactl('-f', 'json', ...parameters);
    try {
      return ok ? JSON.parse(stdout) : null;
    } catch {
      return null;
    }
  }

  async function name(question: 'get-default-sink' | 'get-default-source'): Promise<string | null> {
    const { ok, stdout } = await pactl(question);
    return (ok && stdout.trim()) || null;
  }

  return {
    /** For what only changes something. */
    pactl,

    async list(what: SoundList): Promise<Record<string, unknown>[] | null> {
      const answer = await json('list', ...what.split(' '));
      return Array.isArray(answer) ? answer.filter(isRecord) : null;
    },
    async info(): Promise<Record<string, unknown> | null> {
      const answer = await json('info');
      return isRecord(answer) ? answer : null;
    },
    defaultSink: () => name('get-default-sink'),
    defaultSource: () => name('get-default-source'),

    /** Not as JSON, which leaves out their numbers. */
    async modules(): Promise<SoundModule[] | null> {
      const { ok, stdout } = await pactl('list', 'short', 'modules');
      if (!ok) return null;
      return stdout.split('\n').flatMap((line) => {
        const [index = '', module = '', ...rest] = line.split('\t');
        return /^\d+$/.test(index) ? [{ index: Number(index), name: module, arguments: rest.join(' ').trim() }] : [];
      });
    },
    /** Loaded, but without a number, it has to be looked for among the modules. */
    async load(module: string, ...parameters: string[]): Promise<{ ok: boolean; index: number | null; error: string }> {
      const { ok, stdout, stderr, error } = await pactl('load-module', module, ...parameters);
      const index = Number(stdout.trim());
      return {
        ok,
        index: ok && Number.isInteger(index) && index > 0 ? index : null,
        error: stderr.trim() || (error ?? ''),
      };
    },

    /** For answers on which the person's sound depends. */
    async sure<Answer>(ask: () => Promise<Answer | null>): Promise<Answer | null> {
      for (let tries = 1; ; tries++) {
        const answer = await ask();
        if (answer !== null || tries === TRIES) return answer;
        await pause(BETWEEN_TRIES_MS);
      }
    },

    /** At the quit, which waits for no promise. Empty when it failed. */
    pactlNow(...parameters: string[]): string {
      const env = { ...process.env, ...ENGLISH };
      const { status, stdout } = spawnSync('pactl', parameters, {
        env,
        encoding: 'utf8',
        timeout: AT_ONCE_MS,
        stdio: ['ignore', 'pipe', 'ignore'],
      });
      return status === 0 ? stdout : '';
    },

    /** Tells of every change, several at a time: "Event 'new' on sink-input #7". Gives the end of it. */
    watch: (changed: (events: string) => void): (() => void) =>
      startSoundProgram('pactl', ['subscribe'], { heard: (events) => changed(String(events)) }, ENGLISH).stop,

    /** "parec", "pw-record" or "pacat". */
    start: (command: string, parameters: readonly string[], options: SoundProgramOptions = {}) =>
      startSoundProgram(command, parameters, options),
  };
}

function startSoundProgram(
  command: string,
  parameters: readonly string[],
  { heard, ended }: SoundProgramOptions,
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

  let child: ChildProcess | null = null;
  try {
    child = spawn(command, parameters, {
      env: { ...process.env, ...language },
      stdio: [heard ? 'ignore' : 'pipe', heard ? 'pipe' : 'ignore', 'pipe'],
    });
  } catch (failure) {
    // Its caller has to have it in hand first.
    queueMicrotask(() => failed(failure));
  }
  child?.on('error', failed);
  child?.stderr?.on('data', (text) => {
    errors = `${errors}${text}`.slice(-ERROR_LETTERS);
  });
  child?.stdout?.on('data', (sound: Buffer) => {
    if (alive) heard?.(sound);
  });
  // A player that has gone would end this process with it.
  child?.stdin?.on('error', failed);
  child?.on('close', (code, signal) => {
    const last = errors.trim().split('\n').at(-1);
    end(`${command} stopped (${signal ?? code})${last ? `: ${last}` : ''}`);
  });

  return {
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
