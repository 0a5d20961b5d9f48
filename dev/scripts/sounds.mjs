// Writes the two cues: a soft pair of notes, rising when the microphone opens and falling when it closes.
import { writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const RATE = 44_100;
const SECONDS = 0.32;
/** About -20 dB: heard next to speech, never above it. */
const PEAK = 0.1;
const E5 = 659.26;
const A5 = 880;

/** A struck bar: the tone is round because the overtone dies first. */
function note(frequency, start, loudness, samples) {
  for (let i = Math.round(start * RATE); i < samples.length; i++) {
    const t = i / RATE - start;
    const attack = 0.5 - 0.5 * Math.cos(Math.PI * Math.min(1, t / 0.008));
    const wave =
      Math.exp(-t / 0.07) * Math.sin(2 * Math.PI * frequency * t) +
      0.12 * Math.exp(-t / 0.025) * Math.sin(4 * Math.PI * frequency * t);
    samples[i] += loudness * attack * wave;
  }
}

function cue(first, second) {
  const samples = new Float64Array(Math.round(SECONDS * RATE));
  note(first, 0, 0.7, samples);
  note(second, 0.075, 1, samples);
  const fade = Math.round(0.04 * RATE);
  for (let i = 0; i < fade; i++) samples[samples.length - 1 - i] *= i / fade;
  const loudest = samples.reduce((max, value) => Math.max(max, Math.abs(value)), 0);
  return Int16Array.from(samples, (value) => Math.round((value / loudest) * PEAK * 32_767));
}

function wav(samples) {
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + samples.byteLength, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(samples.byteLength, 40);
  return Buffer.concat([header, Buffer.from(samples.buffer)]);
}

const folder = new URL('../../app/sounds/', import.meta.url);
for (const [name, first, second] of [
  ['start.wav', E5, A5],
  ['stop.wav', A5, E5],
]) {
  writeFileSync(fileURLToPath(new URL(name, folder)), wav(cue(first, second)));
}
