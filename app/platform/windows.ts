import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { reasonOf } from '../core/errors';
import type { InputResult, KeyResult, PlatformAdapter, PlatformContext } from './contract';
import { hasBinary, run } from './run';
import { startPlayer } from './sound';
import { pasteChordFor, windowKind } from './window-kinds';
import { createWindowsInput, type WindowsInput } from './windows-input';

const MACHINE_KEY = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
const MACHINE_ID_TIMEOUT_MS = 5000;

/** The system as the adapter meets it. */
export interface WindowsSystem {
  input: WindowsInput;
  startPlayer: typeof startPlayer;
  /** Throws when the program fails. */
  output(cmd: string, args: readonly string[]): string;
}

const realSystem = (): WindowsSystem => ({
  input: createWindowsInput(),
  startPlayer,
  output: (cmd, args) =>
    execFileSync(cmd, args, { encoding: 'utf8', timeout: MACHINE_ID_TIMEOUT_MS, windowsHide: true }),
});

/** PowerShell also ends a quoted text at the typographic quotes, which user names such as O’Brien have. */
const quoted = (text: string) => `'${text.replace(/['\u2018-\u201b]/g, '$&$&')}'`;

export function createWindowsAdapter(ctx: PlatformContext, system: WindowsSystem = realSystem()): PlatformAdapter {
  const { logger, shell } = ctx;
  const { input } = system;

  const result = ({ ok, error }: KeyResult, method: string): InputResult =>
    ok ? { ok, method } : { ok, method: 'none', error };

  function playSound(name: string): void {
    const script = `(New-Object Media.SoundPlayer ${quoted(join(ctx.appDir, 'sounds', name))}).PlaySync()`;
    const args = ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', script];
    try {
      system.startPlayer('powershell', args, (reason) => logger.warn(`sound failed: ${reason}`));
    } catch (error) {
      logger.warn(`could not play sound: ${reasonOf(error)}`);
    }
  }

  function machineId(): string {
    try {
      const text = system.output('reg', ['query', MACHINE_KEY, '/v', 'MachineGuid']);
      return /MachineGuid\s+REG_SZ\s+([0-9a-f-]+)/i.exec(text)?.[1] ?? '';
    } catch (error) {
      logger.warn(`could not read MachineGuid: ${reasonOf(error)}`);
      return '';
    }
  }

  return {
    id: 'win32',
    defaultToggleHotkey: 'Control+Space',
    osReservedShortcuts: [],
    deviceSaltPrefix: 'murvo-windows',
    grant: { required: false, status: () => true, request: () => true },
    sessionType: () => 'dwm',
    hasBinary,
    run,

    pasteChordFor: (windowClass) => pasteChordFor(windowClass, ctx.settings()),
    windowKind: (windowClass) => windowKind(windowClass, ctx.settings()),
    focusedWindowClass: async () => input.focusedWindowClass(),
    focusedWindowTitle: async () => input.focusedWindowTitle(),
    focusedAppId: async () => input.focusedAppId(),
    async sendChord(chord) {
      const sent = input.sendChord(chord);
      if (!sent.ok) logger.warn(`SendInput injection failed: ${sent.error || 'unknown'}`);
      return result(sent, 'sendinput');
    },
    sendUndo: async () => result(input.sendUndo(), 'sendinput'),
    typeText: async (text) => result(input.typeText(text), 'sendinput-unicode'),
    insertionMethod: () => (input.available() ? 'sendinput' : 'unavailable'),
    inputAvailable: input.available,

    playSound,
    applyLaunchAtLogin(enabled) {
      try {
        if (!shell) throw new Error('no login items here');
        shell.loginItem.set(enabled);
        logger.info(`autostart ${enabled ? 'on' : 'off'} (registry Run key)`);
      } catch (error) {
        logger.warn(`the login item could not be set: ${reasonOf(error)}`);
      }
    },
    // The shared key listener sees both Control keys.
    startPushToTalk: () => false,
    stopPushToTalk() {},
    applyWindowModel() {},
    floatOverlay: (win) => win.setAlwaysOnTop(true),
    windowFlags: () => ({}),
    updateMode: () => 'auto',
    machineId,
    environment: () => ({
      session: 'dwm',
      canPaste: input.available(),
      nativeInput: input.available(),
      hotkeyReliable: true,
      needsInputGroup: false,
    }),
  };
}
