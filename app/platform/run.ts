import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { reasonOf } from '../core/errors';
import type { RunOptions, RunResult } from './contract';

const DEFAULT_TIMEOUT_MS = 5000;
const MAX_BYTES = 32 * 1024 * 1024;
/** How long the pipes may stay quiet after the program has gone: a grandchild can hold them open for hours. */
const DRAIN_MS = 50;

export function hasBinary(name: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => folder !== '' && isProgram(join(folder, name)));
}

function isProgram(path: string): boolean {
  // Asked every few seconds, and most folders do not have it: an error thrown for each would be the dearest part.
  if (!existsSync(path)) return false;
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export function run(cmd: string, args: readonly string[], options: RunOptions = {}): Promise<RunResult> {
  return new Promise((resolve) => {
    const out: Buffer[] = [];
    const err: Buffer[] = [];
    let child: ChildProcess;
    try {
      child = spawn(cmd, args, {
        stdio: [options.input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
        env: options.env ? { ...process.env, ...options.env } : process.env,
        windowsHide: true,
      });
    } catch (error) {
      // An argument list that is too long, or holds a zero byte, throws at once.
      resolve({ ok: false, stdout: '', stderr: '', error: reasonOf(error) });
      return;
    }

    let done = false;
    let drain: NodeJS.Timeout | undefined;
    const finish = (error: string | null) => {
      if (done) return;
      done = true;
      clearTimeout(deadline);
      clearTimeout(drain);
      child.stdout?.destroy();
      child.stderr?.destroy();
      resolve({ ok: error === null, stdout: textOf(out), stderr: textOf(err), error });
    };
    const stop = (error: string) => {
      child.kill('SIGKILL');
      finish(error);
    };
    const deadline = setTimeout(() => stop(`${cmd} timed out`), options.timeoutMs ?? DEFAULT_TIMEOUT_MS);

    let bytes = 0;
    let result: string | null | undefined;
    const settleSoon = () => {
      clearTimeout(drain);
      // The turn of the loop after the pause reads what came in while the loop was busy.
      drain = setTimeout(() => setImmediate(() => finish(result ?? null)), DRAIN_MS);
    };
    const collect = (into: Buffer[]) => (chunk: Buffer) => {
      into.push(chunk);
      bytes += chunk.length;
      if (bytes > (options.maxBytes ?? MAX_BYTES)) stop(`${cmd} wrote too much`);
      else if (result !== undefined) settleSoon();
    };
    for (const [stream, into] of [
      [child.stdout, out],
      [child.stderr, err],
    ] as const) {
      stream?.on('data', collect(into));
      stream?.on('error', () => {});
    }
    child.on('error', (error) => finish(reasonOf(error)));
    child.on('exit', (code, signal) => {
      result = code === 0 ? null : `${cmd} ended with ${signal ?? `status ${code}`}`;
      settleSoon();
    });
    child.on('close', () => finish(result ?? null));

    // A program that ends without reading its input breaks the pipe; its status tells the rest.
    child.stdin?.on('error', () => {});
    child.stdin?.end(options.input);
  });
}

function textOf(chunks: Buffer[]): string {
  return Buffer.concat(chunks).toString('utf8');
}
