import { mouseButtonFromAccel } from '../core/constants';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { PlatformAdapter } from '../platform/contract';
import type { GlobalShortcuts } from '../shell/contract';

/** The first that is free stands in for a shortcut that another program holds. */
const HOTKEY_FALLBACKS = ['Control+Alt+Space', 'Control+Shift+Space', 'Super+Alt+Space'];
const CONTROL_NAMES = ['control', 'ctrl', 'commandorcontrol', 'cmdorctrl'];
/** Copy, paste, cut, undo, select all. */
const RESERVED_KEYS = ['c', 'v', 'x', 'z', 'a'];

/** Belongs to text editing: held by this program, it would be dead everywhere else. */
export function isReservedShortcut(accel: string | null | undefined): boolean {
  const parts = (accel ?? '')
    .toLowerCase()
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);
  const [modifier = '', key = ''] = parts;
  return parts.length === 2 && CONTROL_NAMES.includes(modifier) && RESERVED_KEYS.includes(key);
}

/** A letter of a non-Latin layout is none. */
export const looksLikeAccelerator = (accel: string | null | undefined): boolean => /^[ -~]+$/.test(accel ?? '');

export function isOsReservedShortcut(accel: string | null | undefined, reserved: readonly string[]): boolean {
  const named = (accel ?? '').toLowerCase().replaceAll(/\s/g, '');
  return named !== '' && reserved.some((shortcut) => shortcut.toLowerCase() === named);
}

export interface ToggleShortcutPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  platform: Pick<PlatformAdapter, 'defaultToggleHotkey' | 'osReservedShortcuts'>;
  shortcuts: Pick<GlobalShortcuts, 'register' | 'unregister' | 'isRegistered'>;
  globalShortcut(): string;
  /** Stores it and nothing more. */
  keepShortcut(accel: string): void;
  toggleRecording(): void;
}

export interface HotkeyState {
  /** What the settings ask for; null before the first registration. */
  wanted: string | null;
  /** What works now: the wanted one, a fallback, or a mouse button. */
  active: string | null;
  /** Another program holds the wanted one. */
  conflict: boolean;
}

/** The one shortcut that starts and ends a recording from anywhere. */
export function createToggleShortcut(ports: ToggleShortcutPorts) {
  const { logger, platform, shortcuts } = ports;
  let state: HotkeyState = { wanted: null, active: null, conflict: false };
  let held: string | null = null;

  const knownConflict = (wanted: string) => state.conflict && state.wanted === wanted;

  function letGo(): void {
    if (held !== null) shortcuts.unregister(held);
    held = null;
  }

  /** What was held is given up only for another: a fallback misses no press while the wanted one is tried. */
  function hold(accel: string): boolean {
    if (held !== null && !shortcuts.isRegistered(held)) held = null;
    try {
      // It may be the one that is held, spelled in another way.
      if (held === null || !shortcuts.isRegistered(accel)) {
        if (!shortcuts.register(accel, ports.toggleRecording)) return false;
        letGo();
      }
    } catch (failure) {
      if (!knownConflict(accel)) logger.warn(`invalid global shortcut '${accel}': ${reasonOf(failure)}`);
      return false;
    }
    held = accel;
    return true;
  }

  function usableShortcut(): string {
    const accel = ports.globalShortcut();
    const usual = platform.defaultToggleHotkey;
    if (accel && !looksLikeAccelerator(accel)) {
      logger.warn(`dropping unusable shortcut '${accel}' (not an accelerator)`);
    } else if (isReservedShortcut(accel)) {
      logger.warn(`dropping reserved shortcut '${accel}' (text editing); back to ${usual}`);
    } else {
      return accel;
    }
    ports.keepShortcut(usual);
    return usual;
  }

  /** Tried again and again, so only a change is worth a line. */
  function holdFallback(wanted: string): void {
    const active = HOTKEY_FALLBACKS.find((fallback) => fallback !== wanted && hold(fallback)) ?? null;
    if (!active) letGo();
    if (!knownConflict(wanted) || state.active !== active) {
      logger.warn(`global shortcut taken by another app: ${wanted}`);
      if (active) logger.info(`using fallback shortcut ${active} instead of ${wanted}`);
      else logger.warn('no free shortcut left; the toggle hotkey is off');
    }
    state = { wanted, active, conflict: true };
  }

  return {
    hotkeyState: (): Readonly<HotkeyState> => state,
    letGo,

    /** Makes the shortcut match the settings. True when some toggle works. */
    registerToggleHotkey(): boolean {
      const wanted = usableShortcut();
      if (!wanted || mouseButtonFromAccel(wanted)) {
        letGo();
        state = { wanted, active: wanted || null, conflict: false };
      } else if (hold(wanted)) {
        if (knownConflict(wanted)) logger.info(`global shortcut ${wanted} is free again`);
        state = { wanted, active: wanted, conflict: false };
      } else {
        holdFallback(wanted);
      }
      return state.active !== null;
    },

    /** At the start: a shortcut that came from another system, or was chosen before it was reserved. */
    moveReservedShortcut(): void {
      const saved = ports.globalShortcut();
      if (!isReservedShortcut(saved) && !isOsReservedShortcut(saved, platform.osReservedShortcuts)) return;
      ports.keepShortcut(platform.defaultToggleHotkey);
      logger.info(`hotkey ${saved} is reserved by the OS on this platform; moved to ${platform.defaultToggleHotkey}`);
    },
  };
}
