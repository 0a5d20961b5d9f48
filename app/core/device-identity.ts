import { createHash, randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { reasonOf } from './errors';
import { replaceFileSync } from './files';
import type { Logger } from './logger';

export interface DeviceIdentityPorts {
  logger: Pick<Logger, 'warn'>;
  platform: { readonly deviceSaltPrefix: string; machineId(): string };
}

/** A stable name of this computer for the service. The machine's own identifier is hashed and never leaves it. */
export function createDeviceIdentity({ logger, platform }: DeviceIdentityPorts) {
  let identity: string | undefined;

  function saltIn(userDataDir: string): string {
    const file = path.join(userDataDir, 'device.salt');
    try {
      const stored = readFileSync(file, 'utf8').trim();
      if (stored) return stored;
    } catch {
      // The first start.
    }
    const salt = randomBytes(16).toString('hex');
    try {
      replaceFileSync(file, salt, 0o600);
    } catch (failure) {
      logger.warn(`could not persist device salt: ${reasonOf(failure)}`);
    }
    return salt;
  }

  return {
    load(userDataDir: string): string {
      identity ??= createHash('sha256')
        .update(`${platform.deviceSaltPrefix}|${platform.machineId()}|${saltIn(userDataDir)}`)
        .digest('hex');
      return identity;
    },
    current: () => identity,
  };
}
