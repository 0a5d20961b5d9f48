import type { PublicSettings } from '../../../shared/settings';
import type { TextKey } from '../../../texts';
import { createAnnouncer } from '../../kit/announcer';
import { fillText } from '../../kit/i18n';

export interface MicrophoneListPorts {
  devices: Pick<MediaDevices, 'enumerateDevices'>;
  settings(): Readonly<Partial<PublicSettings>>;
  saveSettings(changed: Partial<PublicSettings>): unknown;
  text(key: TextKey): string;
}

/** These stand for a real device, which would be listed twice. */
const ALIASES = ['default', 'communications'];

/** The microphones to choose from. They have names only after one of them was open. */
export function createMicrophoneList({ devices, settings, saveSettings, text }: MicrophoneListPorts) {
  let found: readonly { id: string; label: string }[] = [];
  const changed = createAnnouncer('microphones');

  const areNamed = () => found.length > 0 && found.every(({ label }) => label !== '');

  const named = (name: string) => found.filter(({ label }) => label === name);

  /** Devices get new ids at every start of the program, so the chosen one is kept by its name and place too. */
  function followChosen(): void {
    const { preferredMicId: id, preferredMicName: name, preferredMicPlace: place = 0 } = settings();
    if (!id) return;
    const chosen = found.find((device) => device.id === id);
    if (chosen?.label) {
      const now = named(chosen.label).indexOf(chosen);
      if (chosen.label !== name || now !== place) {
        saveSettings({ preferredMicName: chosen.label, preferredMicPlace: now });
      }
    } else if (!chosen && name) {
      const renumbered = named(name)[place] ?? named(name).at(-1);
      if (renumbered) saveSettings({ preferredMicId: renumbered.id });
    }
  }

  async function refreshMicList(): Promise<void> {
    const all = await devices.enumerateDevices().catch(() => null);
    if (!all) return;
    found = all
      .filter(({ kind, deviceId }) => kind === 'audioinput' && deviceId && !ALIASES.includes(deviceId))
      .map(({ deviceId, label }) => ({ id: deviceId, label }));
    followChosen();
    changed.tell();
  }

  return {
    onChange: changed.hear,
    refreshMicList,
    followChosen,
    /** From now on they have names. */
    microphoneOpened: () => void (areNamed() || refreshMicList()),

    /** The first one leaves the choice to the system. */
    rows: () => [
      { id: '', label: text('setMicAuto') },
      ...found.map(({ id, label }, index) => ({
        id,
        label: label || fillText(text('setMicGeneric'), index + 1),
      })),
    ],
    /** One that is unplugged keeps its setting, and is used again when it is back. */
    chosen: () => found.find(({ id }) => id === settings().preferredMicId)?.id ?? '',
  };
}
