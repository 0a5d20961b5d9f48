/*
 * Puts together the macOS adapter from native input, application queries, tmux and the
 * Accessibility grant. Chords and typed text try native key events first and fall back to
 * `osascript`; undo has no fallback. Window titles depend on the front pid that the application
 * queries have recorded. The grant is asked again whenever pasting or push-to-talk is decided.
 * Failures of sounds, the login item and the Dock icon are logged and not thrown, so they do not
 * stop the caller.
 */
import { execFileSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '../core/errors';
import type { InputResult, PlatformAdapter, PlatformContext, Run } from './contract';
import { createDarwinApps } from './darwin-apps';
import { createDarwinInput, type DarwinInput } from './darwin-input';
import { hasBinary, run } from './run';
import { startPlayer } from './sound';
import { createTmux } from './tmux';
import { macWindowKind } from './window-kinds';

/** A program started from the desktop searches the system's folders only, and tmux lies in a package manager's. */
const TMUX_PLACES = ['/opt/homebrew/bin/tmux', '/usr/local/bin/tmux', '/opt/local/bin/tmux', '/usr/bin/tmux'];
const SYSTEM_SOUNDS = new Map([
  ['start.wav', '/System/Library/Sounds/Tink.aiff'],
  ['stop.wav', '/System/Library/Sounds/Bottle.aiff'],
]);
const GRANT_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility';
const TYPE_TIMEOUT_MS = 30_000;
const MACHINE_ID_TIMEOUT_MS = 5000;

/** The system as the adapter meets it. */
export interface DarwinSystem {
  input: DarwinInput;
  run: Run;
  hasBinary(name: string): boolean;
  isFile(path: string): boolean;
  startPlayer: typeof startPlayer;
  /** Throws when the program fails. */
  output(cmd: string, args: readonly string[]): string;
}

const realSystem = (): DarwinSystem => ({
  input: createDarwinInput(),
  run,
  hasBinary,
  // A missing path gives `undefined` instead of an exception and so counts as no file; a folder
  // gives false too.
  isFile: (path) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false,
  startPlayer,
  // Runs synchronously, so the caller is blocked until the program ends or the 5 seconds are over.
  output: (cmd, args) => execFileSync(cmd, args, { encoding: 'utf8', timeout: MACHINE_ID_TIMEOUT_MS }),
});

export function createDarwinAdapter(ctx: PlatformContext, system: DarwinSystem = realSystem()): PlatformAdapter {
  const { logger, shell } = ctx;
  const { input } = system;
  const apps = createDarwinApps(system.run);
  // Looked up once, in the order of the list: a tmux installed later is not noticed until another
  // adapter is made.
  const tmuxProgram = TMUX_PLACES.find(system.isFile) ?? null;
  const grant = createGrant(ctx);

  // `script` is put into the AppleScript source as it is, so callers must pass a finished
  // expression with its text already quoted.
  async function systemEvents(script: string, method: string, timeoutMs?: number): Promise<InputResult> {
    const args = ['-e', `tell application "System Events" to keystroke ${script}`];
    const { ok, error } = await system.run('osascript', args, timeoutMs ? { timeoutMs } : {});
    return { ok, method, error };
  }

  async function sendChord(chord: string): Promise<InputResult> {
    // A success here means that the events were posted, not that an application took them, so the
    // fallback answers only to errors from the posting.
    const sent = input.sendChord(chord);
    if (sent.ok) return { ok: true, method: 'cgevent' };
    logger.warn(`CGEventPost injection failed: ${sent.error || 'unknown'}`);
    return systemEvents(
      `"v" using ${chord.includes('shift') ? '{command down, shift down}' : 'command down'}`,
      'osascript',
    );
  }

  /** No second way: an undo that lands in another application is worse than none. */
  async function sendUndo(): Promise<InputResult> {
    const { ok, error } = input.sendUndo();
    return ok ? { ok, method: 'cgevent' } : { ok, method: 'none', error };
  }

  async function typeText(text: string): Promise<InputResult> {
    const typed = await input.typeText(text);
    if (typed.ok) return { ok: true, method: 'cgevent-type' };
    // `JSON.stringify` supplies the quotes and escapes: `a"b` becomes `"a\"b"`, which AppleScript
    // reads as the same three characters.
    return systemEvents(JSON.stringify(text), 'osascript-type', TYPE_TIMEOUT_MS);
  }

  function playSound(name: string): void {
    const own = join(ctx.appDir, 'sounds', name);
    try {
      // Without a file of its own or a system sound, the missing path is still played, so that the
      // failure reaches the log by way of the player.
      const file = system.isFile(own) ? own : (SYSTEM_SOUNDS.get(name) ?? own);
      system.startPlayer('afplay', [file], (reason) => logger.warn(`afplay failed: ${reason}`));
    } catch (error) {
      logger.warn(`could not play sound: ${reasonOf(error)}`);
    }
  }

  function machineId(): string {
    try {
      const text = system.output('ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice']);
      // No match gives "", the same as a failing program below, so callers must expect an empty
      // id.
      return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(text)?.[1] ?? '';
    } catch (error) {
      logger.warn(`could not read IOPlatformUUID: ${reasonOf(error)}`);
      return '';
    }
  }

  return {
    id: 'darwin',
    defaultToggleHotkey: 'Control+Shift+Space',
    // The system changes the keyboard layout with it.
    osReservedShortcuts: ['Control+Space'],
    deviceSaltPrefix: 'murvo-darwin',
    grant,
    sessionType: () => 'quartz',
    hasBinary: system.hasBinary,
    run: system.run,

    // Terminals take the plain chord too.
    pasteChordFor: () => 'cmd+v',
    windowKind: macWindowKind,
    frontmostAppId: apps.frontmostAppId,
    focusedWindowClass: apps.focusedWindowClass,
    // Uses the pid recorded at the last look at the front application and does not look again; as
    // long as there is none, the title is "".
    focusedWindowTitle: async () => (apps.frontPid() ? input.focusedWindowTitle(apps.frontPid()) : ''),
    appInfo: apps.appInfo,
    listApps: apps.listApps,
    activateApp: apps.activateApp,
    ...createTmux(system.run, () => tmuxProgram),
    sendChord,
    sendUndo,
    typeText,
    // Names the way that is tried first. A single chord or text can still end up with `osascript`
    // when posting fails.
    insertionMethod: () => (input.available() ? 'cgevent' : 'osascript'),
    inputAvailable: input.available,

    playSound,
    applyLaunchAtLogin(enabled) {
      try {
        if (!shell) throw new Error('no login items here');
        shell.loginItem.set(enabled);
        logger.info(`autostart ${enabled ? 'on' : 'off'} (login item)`);
      } catch (error) {
        logger.warn(`the login item could not be set: ${reasonOf(error)}`);
      }
    },
    startPushToTalk(handlers) {
      // Asked before the timer is set. Nothing here tries again later, so after a refusal the
      // caller has to start push-to-talk anew once the grant is there.
      if (!grant.status()) {
        logger.warn(
          'not trusted for Accessibility; refusing to create an event tap that would receive nothing. ' +
            'Push-to-talk waits for the grant.',
        );
        return false;
      }
      const started = input.startFnWatch(handlers, logger);
      if (!started.ok) logger.warn(`fn push-to-talk unavailable: ${started.error || 'unknown'}`);
      return started.ok;
    },
    stopPushToTalk: input.stopFnWatch,
    // Only a program without a Dock icon can float over full-screen applications.
    applyWindowModel() {
      // The optional chain makes this a no-op where the shell offers no `mac` part.
      try {
        shell?.mac?.hideDockIcon();
      } catch (error) {
        logger.warn(`could not hide the dock icon: ${reasonOf(error)}`);
      }
    },
    floatOverlay(win) {
      win.setAlwaysOnTop(true, 'screen-saver');
      // Changing the process type would hide every window for a moment.
      win.setVisibleOnAllWorkspaces(true, { overFullScreen: true, keepProcessType: true });
    },
    windowFlags: () => ({ systemButtonsAt: { x: 16, y: 15 } }),
    // Only the exact value `0` switches the panel off; unset or anything else leaves it on. The
    // variable is read at each call.
    hudWindowFlags: () => (process.env.MURVO_HUD_PANEL === '0' ? {} : { nonActivatingPanel: true }),
    updateMode: () => 'auto',
    machineId,
    environment: () => ({
      session: 'quartz',
      canPaste: grant.status() && (input.available() || system.hasBinary('osascript')),
      nativeInput: input.available(),
      hotkeyReliable: true,
      needsInputGroup: false,
    }),
  };
}

/** The Accessibility permission, without which neither typing nor the fn key works. */
function createGrant({ logger, shell }: PlatformContext) {
  // Lives as long as the adapter, so a restarted program may show the dialog once more.
  let prompted = false;
  // Without a shell or its `mac` part the answer is false, never an assumed grant.
  const trusted = (prompt: boolean) => shell?.mac?.isTrustedForAccessibility(prompt) ?? false;

  function ask(): boolean {
    try {
      // The same dialog at every click would look broken: a running process often misses a grant given meanwhile.
      const granted = trusted(!prompted);
      // Reached only when the call returned: after a throw the next request still asks for the
      // dialog.
      prompted = true;
      return granted;
    } catch (error) {
      logger.warn(`accessibility prompt failed: ${reasonOf(error)}`);
      return false;
    }
  }

  return {
    required: true,
    // Passes `false`, so that asking for the state never brings up the dialog; a throw counts as
    // not granted.
    status() {
      try {
        return trusted(false);
      } catch {
        return false;
      }
    },
    request() {
      const granted = ask();
      // Opened whatever the answer was, and not awaited: `granted` is returned at once, and a
      // settings page that fails to open is ignored.
      shell?.desktop.openExternal(GRANT_SETTINGS).catch(() => {});
      return granted;
    },
  };
}
