/*
 * Gives `createHeadphones` a single output and checks whether it takes it for one that is worn, by
 * its properties and its port. The answer comes from the last look, which runs in the background,
 * so each case has to ask twice.
 */
import { expect, it } from 'vitest';
import { createHeadphones } from './headphones';

const bluetooth = { 'device.bus': 'bluetooth' };

it.each<[what: string, properties: Record<string, string>, port: string | null, worn: boolean]>([
  ['loudspeakers', { 'device.bus': 'pci', 'device.form_factor': 'internal' }, 'analog-output-speaker', false],
  ['headphones in their socket', { 'device.bus': 'pci' }, 'analog-output-headphones', true],
  ['a headset', { 'device.bus': 'usb', 'device.form_factor': 'headset' }, null, true],
  ['Bluetooth headphones', { ...bluetooth, 'device.form_factor': 'headphone' }, 'headphone-output', true],
  ['a Bluetooth device that does not say what it is', bluetooth, 'unknown-output', true],
  ['a Bluetooth loudspeaker', { ...bluetooth, 'device.form_factor': 'speaker' }, 'speaker-output', false],
  ['a Bluetooth loudspeaker to carry', { ...bluetooth, 'device.form_factor': 'portable' }, 'portable-output', false],
])('knows whether %s are worn', async (_, properties, port, worn) => {
  const sink = { name: 'sink', properties, active_port: port };
  const sound = { list: async () => [sink], defaultSink: async () => 'sink' };
  const onHeadphones = createHeadphones({ sound, output: () => '' });
  onHeadphones();
  // Lets the look's awaited answers come in first. The second call is within the five seconds, so
  // it starts no new look.
  await new Promise(setImmediate);
  expect(onHeadphones()).toBe(worn);
});
