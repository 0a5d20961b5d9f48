import type { Background } from '../core/background';
import type { Logger } from '../core/logger';
import type { PlatformAdapter } from '../platform/contract';
import { createInputHook, type InputHookPorts } from './input-hook';

export interface KeyListenerPorts extends Pick<InputHookPorts, 'script' | 'heard' | 'ownButton'> {
  logger: Logger;
  background: Background;
  platform: Pick<PlatformAdapter, 'grant' | 'sessionType'>;
  wanted(): boolean;
  /** Nobody will tell of the release of a key that is held right now. */
  lost(): void;
  /** It has begun or ceased to listen. */
  changed(): void;
}

/** One that lived this long died of something else than its start. */
const SOUND_AFTER_MS = 5000;
/** A try costs a new process, so after some that failed most of the 5 s ticks pass without one. */
const MOST_TICKS_LEFT_OUT = 11;

/** Keeps the global key and mouse hook listening while it is wanted and the system allows it. */
export function createKeyListener(ports: KeyListenerPorts) {
  const { logger, platform } = ports;
  const hook = createInputHook({
    script: ports.script,
    session: platform.sessionType,
    heard: ports.heard,
    ownButton: ports.ownButton,
    ended,
    log: logger.info,
  });
  let attempt: Promise<boolean> | null = null;
  let startedAt = 0;
  let lastFailure = '';
  let failures = 0;
  let ticksLeftOut = 0;
  let blockedLogged = false;
  let stopped = false;

  async function listen(): Promise<boolean> {
    const failure = await hook.start();
    if (stopped) return false;
    if (failure === null) {
      startedAt = performance.now();
      lastFailure = '';
      failures = 0;
      ticksLeftOut = 0;
      logger.info(`global key listener started (${platform.sessionType()})`);
      ports.changed();
      return true;
    }
    ticksLeftOut = Math.min(MOST_TICKS_LEFT_OUT, 2 ** failures - 1);
    failures += 1;
    if (failure !== lastFailure) logger.error(`global key listener unavailable; push-to-talk is off: ${failure}`);
    lastFailure = failure;
    return false;
  }

  /** True when it listens. */
  function startUiohook(): Promise<boolean> {
    if (hook.running()) return Promise.resolve(true);
    if (stopped || !ports.wanted()) return Promise.resolve(false);
    if (platform.grant.required && !platform.grant.status()) {
      // A try would put the system's own question on the screen, every time.
      if (!blockedLogged) logger.info('global key listener held back until the OS grant is usable');
      blockedLogged = true;
      return Promise.resolve(false);
    }
    blockedLogged = false;
    attempt ??= listen().finally(() => {
      attempt = null;
    });
    return attempt;
  }

  const start = () => ports.background('the global key listener', startUiohook);

  function ended(reason: string): void {
    logger.warn(`global key listener ended: ${reason}`);
    ports.lost();
    ports.changed();
    if (performance.now() - startedAt >= SOUND_AFTER_MS) start();
  }

  return {
    uiohookStarted: hook.running,
    startUiohook,
    countPresses: hook.countPresses,
    followButton: hook.followButton,

    /** Every 5 s. */
    watchUiohook(): void {
      if (hook.running()) hook.check();
      else if (ticksLeftOut > 0) ticksLeftOut -= 1;
      else start();
    },

    /** For good. */
    stopUiohook(): void {
      stopped = true;
      hook.stop();
    },
  };
}
