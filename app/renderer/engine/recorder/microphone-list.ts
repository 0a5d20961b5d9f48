import type { PublicSettings } from '../../../shared/settings';
import type { TextKey } from '../../../texts';
import { createAnnouncer } from '../../kit/announcer';
import { fillNumber } from '../../kit/i18n';

export interface MicrophoneListPorts {
  devices: Pick<MediaDevices, 'enumerateDevices'>;
  settings(): Readonly<Partial<PublicSettings>>;
  text(key: TextKey): string;
}

/** These stand for a real device, which would be listed twice. */
const ALIASES = ['default', 'communications'];

/** The microphones to choose from. They have names only after one of them was open. */
export function createMicrophoneList({ devices, settings, text }: MicrophoneListPorts) {
  let found: readonly { id: string; label: string }[] = [];
  let wasAsked = false;
  const changed = createAnnouncer('microphones');

  async function refreshMicList(): Promise<void> {
    wasAsked = true;
    const all = await devices.enumerateDevices().catch(() => null);
    if (!all) return;
    found = all
      .filter(({ kind, deviceId }) => kind === 'audioinput' && deviceId && !ALIASES.includes(deviceId))
      .map(({ deviceId, label }) => ({ id: deviceId, label }));
    changed.tell();
  }

  return {
    onChange: changed.hear,
    refreshMicList,
    devicesChanged: () => void (wasAsked && refreshMicList()),
    /** From now on they have names. */
    microphoneOpened: () => void (found.some(({ label }) => !label) && refreshMicList()),

    /** The first one leaves the choice to the system. */
    rows: () => [
      { id: '', label: text('setMicAuto') },
      ...found.map(({ id, label }, index) => ({
        id,
        label: label || fillNumber(text('setMicGeneric'), index + 1),
      })),
    ],
    /** One that is unplugged keeps its setting, and is used again when it is back. */
    chosen: () => found.find(({ id }) => id === settings().preferredMicId)?.id ?? '',
  };
}
