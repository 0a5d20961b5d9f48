/*
 * Turns samples between -1 and 1 into a mono 16-bit WAV file, and reads such samples back out of
 * WAV or bare PCM bytes. Reading walks the file chunk by chunk, so extra chunks before the sound
 * do no harm, but the format has to come before the data to count. A separate step lifts quiet
 * voices before 16 bits would coarsen them.
 */
import { RATE } from '../../shared/sound';

const HEADER = 44;
/** Of a voice that does not tell its own. */
export const USUAL_RATE = 22_050;

/** A voice quieter than this would lose most of its detail in 16 bits. */
const QUIET_PEAK = 0.25;
const WANTED_PEAK = 0.5;
/** Near silence stays near silence. */
const MOST_GAIN = 20;

export function louder(samples: Float32Array): Float32Array {
  const peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  // Written so that an empty, silent or NaN peak also returns the samples untouched. A peak of 0.1
  // is raised fivefold to 0.5; one of 0.01 would need 50, gets 20 and ends at 0.2.
  if (!(peak > 0 && peak < QUIET_PEAK)) return samples;
  const gain = Math.min(MOST_GAIN, WANTED_PEAK / peak);
  return samples.map((sample) => sample * gain);
}

export function wavFromFloat(samples: Float32Array, rate = RATE): Buffer {
  const wave = Buffer.alloc(HEADER + 2 * samples.length);
  wave.write('RIFF', 0);
  wave.writeUInt32LE(wave.length - 8, 4);
  wave.write('WAVEfmt ', 8);
  wave.writeUInt32LE(16, 16);
  wave.writeUInt16LE(1, 20);
  wave.writeUInt16LE(1, 22);
  wave.writeUInt32LE(rate, 24);
  wave.writeUInt32LE(2 * rate, 28);
  wave.writeUInt16LE(2, 32);
  wave.writeUInt16LE(16, 34);
  wave.write('data', 36);
  wave.writeUInt32LE(2 * samples.length, 40);
  samples.forEach((sample, index) => {
    const level = Math.max(-1, Math.min(1, sample));
    // The 16-bit range is lopsided: -1 becomes -32768, but 1 has to stop at 32767, or the write
    // would throw.
    wave.writeInt16LE(Math.round(level * (level < 0 ? 32_768 : 32_767)), HEADER + 2 * index);
  });
  return wave;
}

/** 16-bit samples; of several channels the first one. */
export function floatFromPcm(bytes: Buffer, channels = 1): Float32Array {
  const frames = channels > 0 ? Math.floor(bytes.length / 2 / channels) : 0;
  return new Float32Array(frames).map((_, index) => bytes.readInt16LE(2 * index * channels) / 32_768);
}

/** What can't be read has no samples. */
export function floatFromWav(bytes: Buffer): { samples: Float32Array; sampleRate: number } {
  let [channels, sampleRate, bits] = [1, USUAL_RATE, 16];
  const isWave = bytes.length >= HEADER && bytes.toString('latin1', 0, 4) === 'RIFF';
  for (let at = 12; isWave && at + 8 <= bytes.length; ) {
    const name = bytes.toString('latin1', at, at + 4);
    const size = bytes.readUInt32LE(at + 4);
    const body = bytes.subarray(at + 8, at + 8 + size);
    if (name === 'data')
      return { samples: bits === 16 ? floatFromPcm(body, channels) : new Float32Array(), sampleRate };
    if (name === 'fmt ' && body.length >= 16) {
      channels = body.readUInt16LE(2);
      sampleRate = body.readUInt32LE(4);
      bits = body.readUInt16LE(14);
    }
    // Chunks start at even offsets: one of 5 bytes takes 8 + 5 + 1 = 14.
    at += 8 + size + (size % 2);
  }
  return { samples: new Float32Array(), sampleRate };
}
