import { createRequire } from 'node:module';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

const MOST_ARENAS = -8;

/** Of all kinds this one alone gives the freed pages back: newer versions of Node.js keep them for later otherwise. */
const THOROUGHLY = { type: 'major', execution: 'sync', flavor: 'last-resort' };

function findCollector(): (how: typeof THOROUGHLY) => void {
  setFlagsFromString('--expose-gc');
  return runInNewContext('gc');
}

/** Only the GNU C library has these settings, and needs them. */
function findLibrary() {
  if (process.platform !== 'linux') return null;
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
  const library = koffi.load(null);
  return {
    trim: library.func('int malloc_trim(size_t)') as (keep: number) => number,
    set: library.func('int mallopt(int, int)') as (option: number, value: number) => number,
  };
}

/** The C library would keep room of its own for each of the threads that come from now on. */
export function shareRoom(): void {
  findLibrary()?.set(MOST_ARENAS, 1);
}

let found: { collect: ReturnType<typeof findCollector>; library: ReturnType<typeof findLibrary> } | undefined;

/** Node.js would keep for hours what a start or a dictation leaves behind. */
export function tidyProcess(): void {
  found ??= { collect: findCollector(), library: findLibrary() };
  found.collect(THOROUGHLY);
  // What was freed stays with the process until then.
  found.library?.trim(0);
}
