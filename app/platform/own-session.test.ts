import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Bus } from './dbus-lite';
import type { Message, Outgoing } from './dbus-lite-wire';
import { createOwnSession } from './own-session';

/** What the desktop and logind say when they are asked. */
const { desk } = vi.hoisted(() => ({
  desk: { busses: [] as Partial<Bus>[], saver: false as boolean | null, hint: false, active: true, answersAfter: 0 },
}));

vi.mock('./dbus-lite', async (original) => ({
  ...(await original<typeof import('./dbus-lite')>()),
  async connect() {
    const { BusError } = await original<typeof import('./dbus-lite')>();
    const bus: Partial<Bus> = { match: async () => [] };
    bus.call = async ({ member, destination = '', body: [, property] = [] }: Outgoing, withinMs = 5000) => {
      if (withinMs < desk.answersAfter) throw new Error('no answer in time');
      if (member === 'GetSession') return ['/session/2'];
      if (member === 'Get') return [{ sig: 'b', value: property === 'Active' ? desk.active : desk.hint }];
      const isThere = destination === 'org.gnome.ScreenSaver' && desk.saver !== null;
      if (!isThere) throw new BusError('org.freedesktop.DBus.Error.NameHasNoOwner', '');
      return [desk.saver];
    };
    desk.busses.push(bus);
    return bus;
  },
}));

const signal = (message: Partial<Message>) => {
  for (const bus of desk.busses) bus.onSignal?.({ type: 4, flags: 0, serial: 1, body: [], ...message });
};
const activeChanged = (locked: boolean) =>
  signal({ iface: 'org.gnome.ScreenSaver', member: 'ActiveChanged', body: [locked] });

async function start(type = 'wayland') {
  const locked = vi.fn();
  const session = createOwnSession({ logger: { info() {} }, sessionType: () => type });
  session.onLocked(locked);
  await vi.waitFor(() => expect(desk.busses).toHaveLength(2));
  await new Promise(setImmediate);
  return { session, locked };
}

beforeEach(() => void Object.assign(desk, { busses: [], saver: false, hint: false, active: true, answersAfter: 0 }));
afterEach(() => vi.unstubAllEnvs());

it('hears of the lock from the desktop and from logind, and is open again when both say so', async () => {
  const { session, locked } = await start();
  expect(session.isLocked()).toBe(false);
  activeChanged(true);
  expect(session.isLocked()).toBe(true);
  // A computer that is about to lock can be busy.
  Object.assign(desk, { hint: true, answersAfter: 2000 });
  signal({ member: 'PropertiesChanged' });
  await new Promise(setImmediate);
  activeChanged(false);
  expect(session.isLocked()).toBe(true);
  desk.hint = false;
  signal({ member: 'PropertiesChanged' });
  await vi.waitFor(() => expect(session.isLocked()).toBe(false));
  expect(locked).toHaveBeenCalledTimes(1);
});

it.each([
  ['wayland', true],
  // It has keys of its own.
  ['x11', false],
])('somebody else at the computer locks a session on %s: %s', async (type, isLocked) => {
  desk.active = false;
  const { session } = await start(type);
  expect(await session.looksLocked()).toBe(isLocked);
});

it('does not stay locked when the desktop died behind its lock', async () => {
  desk.saver = true;
  const { session } = await start();
  expect(await session.looksLocked()).toBe(true);
  desk.saver = null;
  expect(await session.looksLocked()).toBe(false);
});

it.runIf(process.platform === 'linux')('finds a locker that tells nobody, on this screen alone', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'locker-'));
  const locker = path.join(folder, 'i3lock');
  symlinkSync('/bin/sleep', locker);
  vi.stubEnv('WAYLAND_DISPLAY', undefined);
  vi.stubEnv('DISPLAY', ':707');
  const { session } = await start();
  const runs = spawn(locker, ['60'], { env: { DISPLAY: ':707.0' } });
  try {
    await vi.waitFor(async () => expect(await session.looksLocked()).toBe(true), 5000);
    vi.stubEnv('DISPLAY', ':708');
    expect(await session.looksLocked()).toBe(false);
  } finally {
    runs.kill();
    rmSync(folder, { recursive: true });
  }
});
