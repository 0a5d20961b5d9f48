import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { VoiceCatalogue } from '../../app/models/voices/catalogue';
import { voiceModel } from './onnx';

/** Files as a published voice comes: packed below a folder of its name. */
export function packVoice(top: string, files: Readonly<Record<string, Buffer>>): Buffer {
  const folder = mkdtempSync(path.join(tmpdir(), 'voice-'));
  try {
    for (const [name, content] of Object.entries(files)) {
      const file = path.join(folder, top, name);
      mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(file, content);
    }
    return execFileSync('tar', ['-cj', '-C', folder, top]);
  } finally {
    rmSync(folder, { recursive: true });
  }
}

const ESPEAK = { en: 'en-us', de: 'de', ru: 'ru' };

/** Voices of tones, by the names of their archives. */
export function scriptedVoices(): Record<string, Buffer> {
  const { 'voice.onnx': model, 'tokens.txt': tokens } = voiceModel();
  return Object.fromEntries(
    Object.entries(ESPEAK).map(([language, voice]) => {
      const description = Buffer.from(JSON.stringify({ espeak: { voice } }));
      const name = `vits-piper-${language}-tones`;
      const files = {
        [`${language}-tones.onnx`]: model,
        [`${language}-tones.onnx.json`]: description,
        'tokens.txt': tokens,
      };
      return [`${name}.tar.bz2`, packVoice(name, files)];
    }),
  );
}

/** `base`: the address that the archives lie under. */
export function voiceCatalogueOf(archives: Record<string, Buffer>, base: string): VoiceCatalogue {
  const entries = Object.entries(archives).map(([name, content]) => {
    const id = name.replace(/^vits-piper-|\.tar\.bz2$/g, '');
    const sha256 = createHash('sha256').update(content).digest('hex');
    return [id.split('-')[0], { id, bytes: content.length, sha256 }];
  });
  return { base, voices: Object.fromEntries(entries) };
}
