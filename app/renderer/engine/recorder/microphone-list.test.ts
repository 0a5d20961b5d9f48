import { expect, it } from 'vitest';
import type { PublicSettings } from '../../../shared/settings';
import { createMicrophoneList } from './microphone-list';

it('knows the chosen microphone by its name when it has a new id, and keeps it while it is unplugged', async () => {
  let settings: Partial<PublicSettings> = {};
  let plugged: [id: string, label: string][] = [];
  const list = createMicrophoneList({
    devices: {
      enumerateDevices: async () =>
        plugged.map(([deviceId, label]) => ({ kind: 'audioinput', deviceId, label }) as MediaDeviceInfo),
    },
    settings: () => settings,
    saveSettings(changed) {
      settings = { ...settings, ...changed };
    },
    text: (key) => key,
  });
  const chosenAmong = async (...devices: typeof plugged) => {
    plugged = devices;
    await list.refreshMicList();
    return list.chosen();
  };

  settings = { preferredMicId: 'a2' };
  expect(await chosenAmong(['a1', 'Desk'], ['a2', 'Headset'])).toBe('a2');
  // Started again.
  expect(await chosenAmong(['b1', 'Desk'])).toBe('');
  expect(settings.preferredMicId).toBe('a2');
  expect(await chosenAmong(['b1', 'Desk'], ['b2', 'Headset'])).toBe('b2');
  // Another one of the same name.
  settings = { ...settings, preferredMicId: 'b3' };
  expect(await chosenAmong(['b1', 'Desk'], ['b2', 'Headset'], ['b3', 'Headset'])).toBe('b3');
  expect(await chosenAmong(['c1', 'Desk'], ['c2', 'Headset'], ['c3', 'Headset'])).toBe('c3');
  // Another one is chosen.
  settings = { ...settings, preferredMicId: 'c1' };
  list.followChosen();
  expect(await chosenAmong(['d1', 'Desk'], ['d2', 'Headset'])).toBe('d1');
});
