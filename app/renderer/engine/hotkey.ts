import type { MurvoBridge } from '../../shared/channels';
import type { PublicSettings } from '../../shared/settings';
import { createAnnouncer } from '../kit/announcer';
import { ask } from '../kit/ask';
import { accelOf, neededFor } from './accelerator';

export interface HotkeyPorts {
  api: Pick<MurvoBridge, 'setHotkeyCapturing' | 'onHotkeyCaptured' | 'platform'>;
  page: Window;
  /** Resolves when the setting is stored. */
  saveSettings(changed: Partial<PublicSettings>): Promise<unknown>;
  /** Nobody can do without this shortcut. */
  refused(neededFor: 'editing' | 'typing'): void;
}

/** Before the page's own keys. */
const FIRST = { capture: true };

/**
 * Takes the next key press as the shortcut. Until then no shortcut works anywhere, so it ends with everything that may keep
 * the press from coming: the field, the screen or the window being left.
 */
export function createHotkey({ api, page, saveSettings, refused }: HotkeyPorts) {
  const isMac = api.platform === 'darwin';
  const changed = createAnnouncer<[capturing: boolean]>('shortcut capture');
  let capturing = false;

  function set(next: boolean) {
    if (next === capturing) return;
    capturing = next;
    if (next) page.addEventListener('keydown', pressed, FIRST);
    else page.removeEventListener('keydown', pressed, FIRST);
    changed.tell(next);
  }

  async function arm() {
    set(true);
    await ask(() => api.setHotkeyCapturing(true));
  }

  async function disarm() {
    if (!capturing) return;
    set(false);
    await ask(() => api.setHotkeyCapturing(false));
  }

  function pressed(event: KeyboardEvent) {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.repeat) return;
    if (event.key === 'Escape') return void disarm();
    const accelerator = accelOf(event, isMac);
    if (!accelerator) return;
    const need = neededFor(accelerator, isMac);
    if (need) return refused(need);
    set(false);
    saveSettings({ globalShortcut: accelerator }).then(() => {
      // Somebody may have begun anew.
      if (!capturing) ask(() => api.setHotkeyCapturing(false));
    });
  }

  // A side button never reaches the page: the main process has stored it and has ended the capture.
  api.onHotkeyCaptured(() => set(false));
  page.addEventListener('blur', disarm);

  return {
    capturing: () => capturing,
    onChange: changed.hear,
    toggle: () => (capturing ? disarm() : arm()),
    disarm,
  };
}
