import { type ChildProcess, execFile, execFileSync, type SpawnOptions, spawn } from 'node:child_process';
import { closeSync, mkdirSync, mkdtempSync, openSync, readFileSync } from 'node:fs';
import { Socket } from 'node:net';
import os from 'node:os';
import path from 'node:path';

/** The page engine's sandbox wants an ordinary user, so root hands the whole desktop to "nobody". */
const ORDINARY_USER = 65534;
const user = process.getuid?.() === 0 ? { uid: ORDINARY_USER, gid: ORDINARY_USER } : {};

export interface StartOptions extends Pick<SpawnOptions, 'cwd'> {
  environment?: Record<string, string>;
  input?: string;
  /** More input may come: the program is told of its end by nobody. */
  keepInputOpen?: boolean;
  /** Gets what the program writes to a fourth channel, where X servers and buses tell their address. */
  onTold?: (text: string) => void;
}

export interface Running {
  readonly child: ChildProcess;
  readonly log: string;
  /** Fulfilled when the program has ended, with its exit code or the name of the signal. */
  readonly ended: Promise<number | string>;
}

export interface Session {
  readonly folder: string;
  readonly home: string;
  readonly environment: Record<string, string>;
  start(name: string, command: string, parameters: readonly string[], options?: StartOptions): Running;
  /** Runs a program to its end and gives what it wrote. */
  run(command: string, parameters: readonly string[], within?: number): Promise<string>;
  makeFolder(folder: string): string;
  /** Files that this process has put into the session's folder. */
  giveToUser(file: string): void;
  end(): Promise<void>;
}

/**
 * A folder and an environment of its own, in which programs run as an ordinary user. All of them end with the session,
 * even when this process is killed.
 */
export function createSession(): Session {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'murvo-desktop-'));
  const mark = path.basename(folder);
  const giveToUser = (file: string) => {
    if (user.uid !== undefined) execFileSync('chown', ['-R', `${user.uid}:${user.gid}`, file]);
  };
  const makeFolder = (below: string) => {
    const made = path.resolve(folder, below);
    mkdirSync(made, { recursive: true, mode: 0o700 });
    giveToUser(made);
    return made;
  };
  makeFolder('.');
  const home = makeFolder('home');
  const logs = makeFolder('logs');

  const environment: Record<string, string> = {
    PATH: process.env.PATH ?? '/usr/local/bin:/usr/bin:/bin',
    LANG: 'C.UTF-8',
    HOME: home,
    XDG_RUNTIME_DIR: makeFolder('run'),
    MURVO_DESKTOP: mark,
    // Toolkits look for services of a whole desktop otherwise, and wait for them.
    GSETTINGS_BACKEND: 'memory',
    GIO_USE_VFS: 'local',
    GTK_USE_PORTAL: '0',
    GDK_BACKEND: 'x11',
  };

  const keeper = spawn(path.resolve('dev/desktop/keeper.sh'), [mark, folder], {
    env: { PATH: environment.PATH },
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  const keeperEnded = new Promise<void>((resolve) => keeper.once('exit', () => resolve()));

  return {
    folder,
    home,
    environment,
    makeFolder,
    giveToUser,

    start(name, command, parameters, options = {}) {
      const log = path.join(logs, `${name}.log`);
      const output = openSync(log, 'a');
      const child = spawn(command, parameters, {
        ...user,
        env: { ...environment, ...options.environment },
        cwd: options.cwd ?? home,
        detached: true,
        stdio: [options.input === undefined ? 'ignore' : 'pipe', output, output, options.onTold ? 'pipe' : 'ignore'],
      });
      closeSync(output);
      child.stdin?.on('error', () => {}).write(options.input ?? '');
      if (!options.keepInputOpen) child.stdin?.end();
      const told = child.stdio[3];
      if (told instanceof Socket) told.on('data', (data) => options.onTold?.(String(data)));
      const ended = new Promise<number | string>((resolve) => {
        child.once('error', (failure) => resolve(failure.message));
        child.once('exit', (code, signal) => resolve(code ?? signal ?? 'unknown'));
      });
      return { child, log, ended };
    },

    run(command, parameters, within = 10_000) {
      return new Promise((resolve, reject) => {
        const options = { ...user, env: environment, cwd: home, timeout: within, maxBuffer: 64 * 1024 * 1024 };
        execFile(command, parameters, options, (failure, output, errors) => {
          if (!failure) return resolve(output);
          const why = failure.killed ? `no end within ${within} ms` : errors.trim() || failure.message;
          reject(new Error(`${command} ${parameters.join(' ')}: ${why}`));
        });
      });
    },

    async end() {
      keeper.stdin?.end();
      await keeperEnded;
    },
  };
}

/** For the message of a program that did not start. */
export function lastLines(file: string, count = 12): string {
  return readFileSync(file, 'utf8').trim().split('\n').slice(-count).join('\n');
}

/** A program that ends instead of getting ready is told at once, with its own words. */
export function orFailure<Result>(program: Running, ready: Promise<Result>): Promise<Result> {
  const command = program.child.spawnargs[0];
  const failure = program.ended.then((code) => {
    throw new Error(`${command} ended (${code}):\n${lastLines(program.log)}`);
  });
  return Promise.race([ready, failure]);
}
