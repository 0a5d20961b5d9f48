import { createRequire } from 'node:module';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

function findCollector(): () => void {
  setFlagsFromString('--expose-gc');
  return runInNewContext('gc');
}

/** The GNU C library keeps what was freed until it is told not to. */
function findTrim(): () => void {
  if (process.platform !== 'linux') return () => {};
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
  const trim = koffi.load(null).func('int malloc_trim(size_t)');
  return () => void trim(0);
}

let found: { collect(): void; trim(): void } | undefined;

/** Node.js would keep for hours what a start or a dictation leaves behind. */
export function tidyProcess(): void {
  found ??= { collect: findCollector(), trim: findTrim() };
  found.collect();
  found.trim();
}
