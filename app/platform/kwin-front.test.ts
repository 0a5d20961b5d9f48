import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Bus } from './dbus-lite';
import type { Outgoing } from './dbus-lite-wire';
import { kwinProgramInFront } from './kwin-front';

/** The desktop's side of the bus, which runs the scripts that it is given. */
const { kwin } = vi.hoisted(() => ({
  kwin: { workspace: {}, runsAt: '', scripts: new Map<unknown, string>() },
}));

vi.mock('./dbus-lite', () => ({
  async connect() {
    const bus: Partial<Bus> = { name: ':1.7', reply() {}, close() {} };
    const callDBus = (to: string, _path: string, _iface: string, _member: string, ...body: string[]) =>
      to === bus.name && bus.onCall?.({ type: 1, flags: 0, serial: 1, body });
    bus.call = async ({ path: at, member, body: [file] = [] }: Outgoing) => {
      if (member === 'loadScript') kwin.scripts.set(file, readFileSync(String(file), 'utf8'));
      else if (member === 'unloadScript') kwin.scripts.delete(file);
      else if (at !== kwin.runsAt) throw new Error('no such object');
      else
        for (const code of kwin.scripts.values()) new Function('workspace', 'callDBus', code)(kwin.workspace, callDBus);
      return [3];
    };
    return bus;
  },
}));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kwin-'));
  vi.stubEnv('XDG_RUNTIME_DIR', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

it.each([
  ['Plasma 5', '/3', { activeClient: { resourceClass: 'org.kde.konsole' } }, 'org.kde.konsole'],
  ['Plasma 6', '/Scripting/Script3', { activeWindow: { resourceClass: 'foot' } }, 'foot'],
  ['an empty desktop', '/3', { activeClient: null }, ''],
])('asks KWin on %s, and leaves nothing there', async (_name, runsAt, workspace, program) => {
  Object.assign(kwin, { runsAt, workspace });
  expect(await kwinProgramInFront()).toBe(program);
  expect([kwin.scripts.size, readdirSync(folder)]).toEqual([0, []]);
});
