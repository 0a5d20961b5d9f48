import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { quietly } from '../core/background';
import type { Logger } from '../core/logger';

export interface AfterStartPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  app: { onSlowCall(listener: (call: { kind: string; operation: string; milliseconds: number }) => void): unknown };
  session: { token(): string | null };
  /** Loads the local recogniser when it is chosen and installed. */
  warmLocal(): unknown;
  /** Builds the patterns that clean what this computer has heard. */
  warmCleaner(): unknown;
  /** Takes back what an earlier run that did not end has left in the sound server. */
  clearCallSound(): unknown;
  /** It was killed in a call, and the person may hear nothing since. */
  hasCallSoundLeft(): boolean;
}

const WARM_CLEANER_MS = 4000;
const CLEAR_SOUND_MS = 8000;
const WARM_LOCAL_MS = 20_000;
const BEAT_MS = 1000;
const LATE_MS = 250;
const HELD_MS = 1000;
/** They wait for a person, or for a whole page. */
const SLOW_BY_NATURE = new Set(['create', 'load', 'dragFile', 'openDialog', 'popUpMenu', 'reveal']);

/** What runs beside the start: work done ahead, and watches that make a slow moment visible in the log. */
export function afterStart(ports: AfterStartPorts): void {
  const { logger, app } = ports;
  const later = (ms: number, work: () => unknown) => setTimeout(() => quietly(work), ms).unref();

  later(WARM_CLEANER_MS, ports.warmCleaner);
  later(WARM_LOCAL_MS, () => (ports.session.token() === null ? undefined : ports.warmLocal()));
  if (process.env.MURVO_TIME_X !== '0') {
    app.onSlowCall(({ kind, operation, milliseconds }) => {
      if (SLOW_BY_NATURE.has(operation)) return;
      logger.warn(`slow window-system call: ${kind}.${operation} took ${milliseconds} ms`);
    });
  }
  watchMainThread(logger);
  if (process.platform !== 'linux') return;
  if (process.env.MURVO_KEEP_MEMORY !== '0') quietly(() => keepOutOfSwap(logger));
  if (ports.hasCallSoundLeft()) quietly(ports.clearCallSound);
  // At a login the sound server may have come only now.
  later(CLEAR_SOUND_MS, ports.clearCallSound);
}

/**
 * By a clock that stands still while the computer sleeps. A late beat alone would tell only what is left of the hold
 * when it is due, and closer beats would be most of what this process does at rest.
 */
function watchMainThread(logger: Pick<Logger, 'warn'>): void {
  let last = performance.eventLoopUtilization();
  setInterval(() => {
    const now = performance.eventLoopUtilization();
    const { active, idle } = performance.eventLoopUtilization(now, last);
    last = now;
    const late = active + idle - BEAT_MS;
    // Held by its own work, or by a computer that had no time for it.
    const held = late > LATE_MS ? Math.round(Math.max(active, late)) : 0;
    if (held > HELD_MS) logger.warn(`main process: held for ${held} ms (the key, the pill and the windows waited)`);
  }, BEAT_MS).unref();
}

/** The moments after a key press must not wait for memory to come back from the disk. */
export function keepOutOfSwap(logger: Pick<Logger, 'info'>, groups = '/proc/self/cgroup'): void {
  const line = readFileSync(groups, 'utf8')
    .split('\n')
    .find((text) => text.startsWith('0::'));
  const unit = line?.slice(3).trim().split('/').at(-1) ?? '';
  // Another's scope, as a terminal's, is not for this program to change.
  if (!/^app-.*murvo.*\.scope$/i.test(unit)) {
    logger.info(`memory: not in a scope of Murvo's own (${unit || 'none'}) - left to the system`);
    return;
  }
  const limits = ['MemorySwapMax=0', 'MemoryLow=700M'];
  const child = spawn('systemctl', ['--user', 'set-property', '--runtime', unit, ...limits], { stdio: 'ignore' });
  child.on('error', () => logger.info('memory: no systemctl - left to the system'));
  child.on('exit', (code) => {
    logger.info(`memory: ${unit} ${code === 0 ? 'kept out of the swap' : `left to the system (systemctl ${code})`}`);
  });
}
