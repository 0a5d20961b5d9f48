import type { MurvoBridge } from '../../../shared/channels';
import type { PublicSettings } from '../../../shared/settings';
import { accelOf, type KeyPress, neededFor } from '../../engine/accelerator';
import { ask } from '../../kit/ask';

export interface TriggerPorts {
  api: Pick<MurvoBridge, 'setHotkeyCapturing' | 'onHotkeyCaptured'>;
  isMac: boolean;
  settings(): Readonly<Partial<PublicSettings>>;
  saveSettings(changed: Partial<PublicSettings>): unknown;
  /** Somebody may press keys into the window. */
  isLookedAt(): boolean;
  changed(): void;
}

export const PRESETS = {
  mac: [
    ['Mouse5', 'Mouse 5'],
    ['Mouse4', 'Mouse 4'],
    ['Control+Shift+Space', '⌃⇧Space'],
    ['Alt+Space', '⌥Space'],
  ],
  other: [
    ['Mouse5', 'Mouse 5'],
    ['Mouse4', 'Mouse 4'],
    ['Control+Space', 'Ctrl+Space'],
    ['F9', 'F9'],
  ],
} as const;
const STANDARD = { mac: 'Control+Shift+Space', other: 'Control+Space' };

/** A press on a mouse's side button is told, its release is not. */
const BUTTON_SHOWN_MS = 650;

/**
 * The choice of the key that starts a dictation, and a trial of it. The key itself rests meanwhile, so that it reaches the
 * window; it works again as soon as somebody turns to something else.
 */
export function createTrigger({ api, isMac, settings, saveSettings, isLookedAt, changed }: TriggerPorts) {
  const system = isMac ? 'mac' : 'other';
  const value = () => settings().globalShortcut || STANDARD[system];
  let isOn = false;
  let isCapturing = false;
  /** The value when the capture was asked for: the setting changes before the news of a side button comes. */
  let before = '';
  let isListening = false;
  let isHeld = false;
  let isNew = false;
  let refusal: ReturnType<typeof neededFor> = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** Every change of the key wakes it up, so this follows each one. */
  function capture() {
    const wanted = isOn && isLookedAt();
    if (!wanted && !isCapturing) return;
    isCapturing = wanted;
    before = value();
    ask(() => api.setHotkeyCapturing(wanted));
  }

  function hold(yes: boolean) {
    clearTimeout(timer);
    isHeld = yes;
    if (!yes) isNew = false;
    changed();
  }

  function choose(accelerator: string) {
    isListening = false;
    refusal = null;
    saveSettings({ globalShortcut: accelerator });
    capture();
    changed();
  }

  function toggleListening() {
    isListening = !isListening;
    refusal = null;
    changed();
  }

  function takeKey(press: KeyPress) {
    if (press.key === 'Escape') return toggleListening();
    const accelerator = accelOf(press, isMac);
    if (!accelerator) return;
    refusal = neededFor(accelerator, isMac);
    if (!refusal) return choose(accelerator);
    changed();
  }

  api.onHotkeyCaptured((button) => {
    if (!isOn) return;
    isListening = false;
    refusal = null;
    const wasOther = button !== before;
    hold(true);
    isNew = wasOther;
    changed();
    timer = setTimeout(() => hold(false), BUTTON_SHOWN_MS);
    capture();
  });

  return {
    value,
    presets: PRESETS[system],
    isListening: () => isListening,
    isHeld: () => isHeld,
    /** A side button has just become the key. */
    isNew: () => isNew,
    /** What people need the last chord for, so that it can't be the key. */
    refusal: () => refusal,
    choose,
    toggleListening,

    enter() {
      isOn = true;
      capture();
    },
    leave() {
      isOn = false;
      isListening = false;
      refusal = null;
      hold(false);
      capture();
    },
    /** The window was left, or somebody has come back to it. */
    lookChanged() {
      if (!isOn) return;
      if (isHeld) hold(false);
      capture();
    },

    /** True when the press was meant for here. */
    keyDown(press: KeyPress): boolean {
      if (isListening) takeKey(press);
      else if (accelOf(press, isMac) === value()) hold(true);
      else return false;
      return true;
    },
    keyUp: () => void (isHeld && hold(false)),
  };
}
