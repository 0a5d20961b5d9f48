import { mkdtempSync, symlinkSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { timeZone } from './time-zone';

afterEach(() => vi.unstubAllEnvs());

it.each([
  ['/usr/share/zoneinfo/America/Argentina/Salta', undefined, 'America/Argentina/Salta'],
  ['/usr/share/zoneinfo/Etc/UTC', undefined, 'UTC'],
  ['../usr/share/zoneinfo/posix/Europe/Berlin', undefined, 'Europe/Berlin'],
  ['/usr/share/zoneinfo/Europe/Berlin', 'Asia/Tokyo', 'Asia/Tokyo'],
  ['/somewhere/else', undefined, Intl.DateTimeFormat().resolvedOptions().timeZone],
])('a link to %s and the variable %s mean %s', (target, variable, zone) => {
  vi.stubEnv('TZ', variable);
  const link = path.join(mkdtempSync(path.join(os.tmpdir(), 'murvo-zone-')), 'localtime');
  symlinkSync(target, link);
  expect(timeZone(link)).toBe(zone);
});
