import type { SoundProgram, SoundServer } from '../../platform/sound-server';
import { OUR_APP } from '../routing/route';

export interface VoicePlace {
  device: string;
  /** Samples a second. */
  rate: number;
  /** What the system's mixer calls it. */
  name: string;
}

/**
 * Plays a voice into one device, and nowhere else: without it PipeWire would take the default one, where the call would
 * hear what is meant for the person, or the person what is meant for the call.
 */
export function startVoicePlayer(
  sound: Pick<SoundServer, 'start'>,
  { device, rate, name }: VoicePlace,
  ended?: (reason: string) => void,
): SoundProgram {
  const parameters = [
    // Newer versions of PipeWire go by the second.
    ...['--property=node.dont-reconnect=true', '--property=node.dont-fallback=true'],
    ...['--playback', `--device=${device}`],
    ...['--format=s16le', `--rate=${rate}`, '--channels=1', '--raw'],
    ...[`--client-name=${OUR_APP}`, `--stream-name=Murvo: ${name}`, '--latency-msec=60'],
  ];
  return sound.start('pacat', parameters, { ended });
}

export const loudestOf = (samples: Float32Array): number =>
  samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);

/** As the player takes them. */
export function toPcm(samples: Float32Array, gain: number): Uint8Array {
  const whole = Int16Array.from(samples, (sample) =>
    Math.max(-32_768, Math.min(32_767, Math.round(sample * gain * 32_767))),
  );
  return new Uint8Array(whole.buffer);
}
