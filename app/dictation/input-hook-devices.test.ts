import { execFileSync } from 'node:child_process';
import { closeSync, mkdirSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { listenToDevices } from './input-hook-devices';

const [KEY, MOVEMENT] = [1, 2];

function event(type: number, code: number, value: number): Buffer {
  const bytes = Buffer.alloc(24);
  bytes.writeUInt16LE(type, 16);
  bytes.writeUInt16LE(code, 18);
  bytes.writeInt32LE(value, 20);
  return bytes;
}

it.runIf(process.platform === 'linux')(
  'hears the Control keys and side buttons of every device, and of the others that they were pressed',
  async () => {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'murvo-devices-'));
    const folders = { devices: path.join(folder, 'dev'), classes: path.join(folder, 'sys') };
    mkdirSync(folders.devices);
    /** Pipes stand in for devices. */
    const plug = (name: string, keys?: string) => {
      const device = path.join(folders.devices, name);
      execFileSync('mkfifo', [device]);
      if (!keys) return device;
      const capabilities = path.join(folders.classes, name, 'device/capabilities');
      mkdirSync(capabilities, { recursive: true });
      writeFileSync(path.join(capabilities, 'key'), keys);
      return device;
    };
    const heard: object[] = [];
    expect(() => listenToDevices(() => {}, folders)).toThrow('group "input"');

    const senders = ['ydotoold virtual device', 'Murvo keyboard'].map((name, place) => {
      const told = path.join(folders.classes, `event${7 + place}/device`);
      mkdirSync(told, { recursive: true });
      writeFileSync(path.join(told, 'name'), `${name}\n`);
      return plug(`event${7 + place}`);
    });
    const keyboard = plug('event3', '402000000 3803078f800d001 feffffdfffefffff fffffffffffffffe\n');
    const mouse = plug('event10', '1f0000 0 0 0 0\n');
    plug('event4', '0\n');
    const stop = listenToDevices(({ at: _at, ...input }) => heard.push(input), folders);

    const keys = openSync(keyboard, 'w');
    const [SHIFT, LETTER] = [42, 30];
    writeSync(
      keys,
      Buffer.concat([
        event(KEY, 29, 1),
        event(KEY, 29, 2),
        event(KEY, SHIFT, 1),
        event(KEY, LETTER, 1),
        event(KEY, 97, 1),
      ]),
    );
    writeSync(keys, event(KEY, 97, 0));
    await vi.waitFor(() => expect(heard).toHaveLength(4), 5000);
    const buttons = openSync(mouse, 'w');
    writeSync(buttons, Buffer.concat([event(MOVEMENT, 0, 5), event(KEY, 0x110, 1), event(KEY, 0x113, 1)]));
    await vi.waitFor(() => expect(heard).toHaveLength(6), 5000);
    for (const [place, sender] of senders.entries()) {
      const sent = openSync(sender, 'w');
      writeSync(sent, event(KEY, 29, 0));
      await vi.waitFor(() => expect(heard).toHaveLength(7 + place), 5000);
      closeSync(sent);
    }
    expect(heard).toEqual([
      { input: 'keydown', key: 'left', madeUp: false },
      { input: 'press', madeUp: false },
      { input: 'keydown', key: 'right', madeUp: false },
      { input: 'keyup', key: 'right', madeUp: false },
      { input: 'press', madeUp: false },
      { input: 'mousedown', button: 4, madeUp: false },
      { input: 'keyup', key: 'left', madeUp: true },
      { input: 'keyup', key: 'left', madeUp: true },
    ]);
    stop();
    closeSync(keys);
    closeSync(buttons);
    rmSync(folder, { recursive: true });
  },
);
