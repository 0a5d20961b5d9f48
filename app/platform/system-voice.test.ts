import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it } from 'vitest';
import { hasBinary } from './run';
import { speakToFile } from './system-voice';

it.runIf(hasBinary('espeak-ng'))('speaks into a file, and says where there is no voice', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'voice-'));
  const file = path.join(folder, 'rest.wav');
  try {
    expect(await speakToFile('-v is only a text here', 'en', file)).toBe(true);
    const sound = await readFile(file);
    expect(sound.subarray(0, 4).toString()).toBe('RIFF');
    expect(sound.length).toBeGreaterThan(20_000);
    expect(await speakToFile('hello', 'xx', file)).toBe(false);
  } finally {
    await rm(folder, { recursive: true });
  }
});
