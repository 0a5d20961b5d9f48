import { createRequire } from 'node:module';

/** What Node.js has no function for. */
export function systemCalls() {
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
  const library = koffi.load(null);
  return {
    flock: library.func('int flock(int, int)') as (file: number, operation: number) => number,
    mkfifo: library.func('int mkfifo(const char *, uint)') as (path: string, mode: number) => number,
    exit: library.func('void _exit(int)') as (code: number) => void,
  };
}
