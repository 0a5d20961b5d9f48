/*
 * Asks `nvidia-smi` for free memory and remembers the answer with its time. `freeVram` answers at
 * once from memory and has a stale value renewed behind the caller's back, while `freeVramNow`
 * waits unless the value is under a second old.
 */
import { quietly } from '../core/background';
import type { PlatformAdapter } from '../platform/contract';

const OLD_MS = 2500;
const FRESH_MS = 1000;
const WITHIN_MS = 2000;
const MEBIBYTE = 1024 ** 2;

/** How much memory of the graphics card is free, in bytes. Null: not known, as for every card but NVIDIA's. */
export function createGpuFree(run: PlatformAdapter['run']) {
  let free: number | null = null;
  // Makes the first reading count as old.
  let heardAt = Number.NEGATIVE_INFINITY;
  let asking: Promise<number | null> | null = null;

  async function question(): Promise<number | null> {
    const query = ['--query-gpu=memory.free', '--format=csv,noheader,nounits'];
    const { ok, stdout } = await run('nvidia-smi', query, { timeoutMs: WITHIN_MS });
    const mebibytes = ok ? Number.parseInt(stdout, 10) : Number.NaN;
    // 7012 MiB are 7,352,614,912 bytes. A failed run also forgets the last value.
    free = Number.isNaN(mebibytes) ? null : mebibytes * MEBIBYTE;
    heardAt = performance.now();
    asking = null;
    return free;
  }

  function ask(): Promise<number | null> {
    // Those who ask during a run share its answer.
    asking ??= question();
    return asking;
  }

  return {
    /** As last heard. */
    freeVram(): number | null {
      if (performance.now() - heardAt > OLD_MS) quietly(ask);
      return free;
    },
    freeVramNow: async (): Promise<number | null> => (performance.now() - heardAt < FRESH_MS ? free : ask()),
  };
}
