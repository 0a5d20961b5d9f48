import { HEALTH_POLL_MS } from '../core/constants';
import type { Logger } from '../core/logger';
import { pause } from '../core/pause';

const MISS_LIMIT = 3;
const MAX_WAIT_MS = 60_000;
const FIRST_TRIES = 3;
const FIRST_PAUSE_MS = 700;

export interface HealthPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  baseUrl(): string;
  healthz(base: string): Promise<boolean>;
  recordingActive(): boolean;
  /** Whether the state is "unreachable" already. */
  down(): boolean;
  goDown(): void;
  /** The wait until the next check has changed. */
  stillDown(): void;
  /** Waited for, so that no other check begins before the account is known. */
  up(wasUnreachable: boolean): Promise<void>;
}

/** 5, 10, 20, 40, then 60 seconds. */
export const backoffMs = (step: number): number => Math.min(HEALTH_POLL_MS * 2 ** Math.min(step, 4), MAX_WAIT_MS);

/** Whether the service answers: short drops are borne, long outages asked about ever more seldom. */
export function createHealth(ports: HealthPorts) {
  const { logger } = ports;
  let reachable = false;
  let misses = 0;
  let inFlight = false;
  let pollingOn = false;
  let timer: NodeJS.Timeout | undefined;

  const interval = () => (reachable ? HEALTH_POLL_MS : backoffMs(Math.max(0, misses - MISS_LIMIT)));

  /** The verdict on the address in force; one that was replaced meanwhile says nothing. */
  async function ask(): Promise<boolean> {
    for (;;) {
      const base = ports.baseUrl();
      const ok = await ports.healthz(base);
      if (base === ports.baseUrl()) return ok;
    }
  }

  function missed(was: boolean) {
    misses += 1;
    if (ports.down()) {
      ports.stillDown();
    } else if (misses < MISS_LIMIT) {
      reachable = was;
      logger.info(`healthz missed (${misses}/${MISS_LIMIT})`);
    } else if (ports.recordingActive()) {
      // It goes out whole when it ends, and is kept on disk if the service is still away.
      if (misses === MISS_LIMIT) {
        logger.warn(`backend unreachable after ${misses} misses; a recording is running, it goes on`);
      }
    } else {
      logger.warn(`backend unreachable after ${misses} misses`);
      ports.goDown();
    }
  }

  async function check(): Promise<void> {
    const ok = await ask();
    const was = reachable;
    reachable = ok;
    if (!ok) return missed(was);
    misses = 0;
    if (!was) logger.info('backend reachable');
    await ports.up(!was);
  }

  function rearm() {
    clearTimeout(timer);
    if (pollingOn) timer = setTimeout(pollHealth, interval());
  }

  /** One check at a time: on a dead network one takes longer than the wait between two. */
  async function pollHealth(): Promise<void> {
    if (inFlight) return;
    inFlight = true;
    try {
      await check();
    } catch (failure) {
      logger.warn(`health check failed: ${failure}`);
    } finally {
      inFlight = false;
      rearm();
    }
  }

  return {
    reachable: () => reachable,
    interval,
    pollHealth,

    /** Right after the start the network is often not ready: one failure must not show the offline screen. */
    async firstCheck(): Promise<boolean> {
      let ok = await ask();
      for (let tries = 1; !ok && tries < FIRST_TRIES; tries++) {
        await pause(FIRST_PAUSE_MS);
        ok = await ask();
      }
      reachable = ok;
      return ok;
    },

    /** The service's address has changed: what is known is about another one. */
    recheck() {
      reachable = false;
      void pollHealth();
    },

    start() {
      pollingOn = true;
      void pollHealth();
    },
    stop() {
      pollingOn = false;
      clearTimeout(timer);
    },
  };
}
