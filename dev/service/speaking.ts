/*
 * Speaks text by piping it through espeak-ng, and packs the sound as MP3 with ffmpeg or as WAV by
 * hand. speak returns bare samples without a header, so a caller passes them to asMp3 or asWave to
 * get a playable file. Both describe the samples as mono, 16-bit and at VOICE_RATE.
 */
import { spawn } from 'node:child_process';
import { Refusal } from './input';

/** Colours of espeak's one voice; each speaks every language. */
export const VOICES = [
  { id: 'm3', name: 'Robert', provider: 'espeak', tone: 'a computer’s voice, low' },
  { id: 'm7', name: 'Max', provider: 'espeak', tone: 'a computer’s voice, bright' },
  { id: 'f2', name: 'Ella', provider: 'espeak', tone: 'a computer’s voice, soft' },
  { id: 'f4', name: 'Ruth', provider: 'espeak', tone: 'a computer’s voice, clear' },
];

/**
 * Nothing here resamples: samples at another rate would play too fast or too slow.
 */
export const VOICE_RATE = 22_050;
const WORDS_PER_MINUTE = 165;
const PATIENCE_MS = 60_000;

/**
 * A program that cannot start gives 503; a failing exit code, or being killed at the timeout,
 * gives 422.
 */
function run(program: string, options: string[], input: Buffer | string): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, options, { stdio: ['pipe', 'pipe', 'ignore'], timeout: PATIENCE_MS });
    const chunks: Buffer[] = [];
    child.stdout.on('data', (chunk: Buffer) => chunks.push(chunk));
    // A child that exits before reading all its input breaks the pipe; unhandled, that error would
    // end the service. The exit code decides instead.
    child.stdin.on('error', () => {});
    child.on('error', () => reject(new Refusal(503, `This service cannot speak without ${program}.`)));
    child.on('close', (code) => {
      if (code === 0) resolve(Buffer.concat(chunks));
      else reject(new Refusal(422, 'This text cannot be spoken in this language.'));
    });
    child.stdin.end(input);
  });
}

export interface Speech {
  language: string | null | undefined;
  voice: string | null | undefined;
  speed?: number;
}

/** The text as 16-bit samples, mono. */
export async function speak(text: string, { language, voice, speed = 1 }: Speech): Promise<Buffer> {
  // An unknown or missing voice falls back to the first.
  const colour = VOICES.find(({ id }) => id === voice) ?? VOICES[0];
  // "hye" is Armenian as a written language.
  const code = (language || 'en').toLowerCase().replace(/^hye$/, 'hy');
  // The code becomes part of a program argument, so its shape is checked first: "pt-br" passes,
  // "en_us" is refused.
  if (!/^[a-z]{2,3}(-[a-z0-9]+)*$/.test(code)) throw new Refusal(422, 'This language is unknown.');
  // Speed is held between 0.5 and 2.5, which gives 83 to 413 words a minute.
  const pace = String(Math.round(WORDS_PER_MINUTE * Math.min(2.5, Math.max(0.5, speed))));
  const wave = await run('espeak-ng', ['--stdin', '--stdout', '-v', `${code}+${colour?.id}`, '-s', pace], text);
  // Cuts off the 44-byte WAV header, leaving only samples.
  return wave.subarray(44);
}

export function asMp3(samples: Buffer): Promise<Buffer> {
  const input = ['-f', 's16le', '-ar', String(VOICE_RATE), '-ac', '1', '-i', 'pipe:0'];
  return run('ffmpeg', ['-v', 'error', ...input, '-f', 'mp3', 'pipe:1'], samples);
}

export function asWave(samples: Buffer): Buffer {
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  // Counts all that follows this field: one second is 44,100 bytes of samples, so 44,136 is
  // written.
  header.writeUInt32LE(36 + samples.length, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(VOICE_RATE, 24);
  header.writeUInt32LE(VOICE_RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(samples.length, 40);
  return Buffer.concat([header, samples]);
}
