import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { SoundServer } from '../platform/sound-server';
import type { ShellApp } from '../shell/contract';

export interface LostSoundPorts {
  logger: Pick<Logger, 'warn'>;
  sound: Pick<SoundServer, 'list'>;
  app: Pick<ShellApp, 'hostPid' | 'renewHost'>;
}

export type LostSound = ReturnType<typeof createLostSound>;

/** Should it not help, the windows must not come and go with each press. */
const HELPS_WITHIN_MS = 60_000;

const processOf = ({ properties }: Record<string, unknown>): number =>
  Number(isRecord(properties) && properties['application.process.id']);

/** The pages' engine looks for the sound server once, and never finds one that was started later. */
export function createLostSound({ logger, sound, app }: LostSoundPorts) {
  let renewedAt = Number.NEGATIVE_INFINITY;
  return {
    /** False also where there really is no microphone, or no sound server yet. */
    async isLost(): Promise<boolean> {
      if (performance.now() - renewedAt < HELPS_WITHIN_MS) return false;
      const clients = await sound.list('clients');
      const host = app.hostPid();
      return clients !== null && host !== undefined && !clients.some((client) => processOf(client) === host);
    },
    /** A microphone is open. */
    found(): void {
      renewedAt = Number.NEGATIVE_INFINITY;
    },
    /** Fulfilled when the pages are being loaded anew. */
    renew(): Promise<void> {
      renewedAt = performance.now();
      logger.warn('the window host has lost the sound server, and begins anew');
      return app.renewHost();
    },
  };
}
