import { quietly } from '../../core/background';
import type { SoundServer } from '../../platform/sound-server';
import { nameOf, propertyOf, type SoundRecord } from './devices';

export interface HeadphonesPorts {
  sound: Pick<SoundServer, 'list' | 'defaultSink'>;
  /** What the person listens to; empty: the default output. */
  output(): string;
}

const LOOK_AGAIN_MS = 5000;

const WORN = ['headset', 'headphone', 'hands-free'];
/** As Bluetooth devices call themselves. One that does not say is worn, as most are. */
const IN_THE_ROOM = ['speaker', 'portable', 'hifi', 'car'];

function areWorn(output: SoundRecord): boolean {
  const form = propertyOf(output, 'device.form_factor');
  if (WORN.includes(form) || /headphone|headset/i.test(`${output.active_port ?? ''}`)) return true;
  return propertyOf(output, 'device.bus') === 'bluetooth' && !IN_THE_ROOM.includes(form);
}

/** Whether the person wears headphones: nothing that they hear comes back through the microphone then. */
export function createHeadphones({ sound, output }: HeadphonesPorts): () => boolean {
  let worn = false;
  let lookedAt = Number.NEGATIVE_INFINITY;

  async function look(): Promise<void> {
    const told = process.env.MURVO_CALLS_PHONES;
    if (told) {
      worn = told === '1';
      return;
    }
    const sinks = (await sound.list('sinks')) ?? [];
    const find = (name: string | null) => sinks.find((sink) => nameOf(sink) === name);
    const heard = find(output()) ?? find(await sound.defaultSink());
    if (heard) worn = areWorn(heard);
  }

  return () => {
    if (performance.now() - lookedAt > LOOK_AGAIN_MS) {
      lookedAt = performance.now();
      quietly(look);
    }
    return worn;
  };
}
