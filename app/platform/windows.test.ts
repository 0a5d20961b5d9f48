import { expect, it, vi } from 'vitest';
import type { KeyResult, PlatformContext } from './contract';
import { createWindowsAdapter } from './windows';

function windows({ keys = { ok: true } as KeyResult, registry = '', appDir = '/app' } = {}) {
  const log: string[] = [];
  const note = (line: unknown) => void log.push(String(line));
  const started: string[][] = [];
  const loginItem = { set: vi.fn() };
  const ctx = {
    logger: { info: note, warn: note },
    appDir,
    settings: () => ({ terminalClasses: ['Terminal'] }),
    shell: { loginItem },
  } as unknown as PlatformContext;
  const adapter = createWindowsAdapter(ctx, {
    input: {
      available: () => keys.ok,
      sendChord: () => keys,
      sendUndo: () => keys,
      typeText: () => keys,
      focusedWindowClass: () => '',
      focusedWindowTitle: () => '',
      focusedAppId: () => '',
    },
    startPlayer: (cmd, args) => void started.push([cmd, ...args]),
    output: (...command) => {
      expect(command).toEqual(['reg', ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid']]);
      return registry || expect.fail('no such key');
    },
  });
  return { adapter, log, started, loginItem };
}

it('names the way that keys took, or why they did not arrive', async () => {
  const { adapter } = windows();
  expect(await Promise.all([adapter.sendChord('ctrl+v'), adapter.sendUndo(), adapter.typeText('a')])).toEqual([
    { ok: true, method: 'sendinput' },
    { ok: true, method: 'sendinput' },
    { ok: true, method: 'sendinput-unicode' },
  ]);
  const broken = windows({ keys: { ok: false, error: 'no user32' } });
  for (const sent of [broken.adapter.sendChord('ctrl+v'), broken.adapter.sendUndo(), broken.adapter.typeText('a')]) {
    expect(await sent).toEqual({ ok: false, method: 'none', error: 'no user32' });
  }
  expect(broken.log).toEqual(['SendInput injection failed: no user32']);
  expect(broken.adapter.environment({ globalKeysActive: true }).canPaste).toBe(false);
});

it('pastes into terminals with their own chord', () => {
  const { adapter } = windows();
  expect([adapter.pasteChordFor('Foo-terminal'), adapter.pasteChordFor('Notepad')]).toEqual(['ctrl+shift+v', 'ctrl+v']);
});

it('never lets a path end the script that plays a cue', () => {
  const { adapter, started } = windows({ appDir: "/Users/O'Brien ‘x’‚‛" });
  adapter.playSound('start.wav');
  expect(started).toEqual([
    [
      ...['powershell', '-NoProfile', '-WindowStyle', 'Hidden', '-Command'],
      "(New-Object Media.SoundPlayer '/Users/O''Brien ‘‘x’’‚‚‛‛/sounds/start.wav').PlaySync()",
    ],
  ]);
});

it('reads the id of the machine', () => {
  const registry = '\r\nHKEY_LOCAL_MACHINE\\…\r\n    MachineGuid    REG_SZ    1a2B-3c\r\n\r\n';
  expect(windows({ registry }).adapter.machineId()).toBe('1a2B-3c');
  const empty = windows({ registry: 'nothing' });
  expect([empty.adapter.machineId(), empty.log]).toEqual(['', []]);
  const failing = windows();
  expect([failing.adapter.machineId(), failing.log]).toEqual(['', ['could not read MachineGuid: no such key']]);
});

it('sets the login item and says so, also when the system refuses', () => {
  const { adapter, log, loginItem } = windows();
  adapter.applyLaunchAtLogin(true);
  loginItem.set.mockImplementation(() => expect.fail('locked'));
  adapter.applyLaunchAtLogin(false);
  expect(log).toEqual(['autostart on (registry Run key)', 'the login item could not be set: locked']);
});
