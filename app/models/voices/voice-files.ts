import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { isRecord } from '../../core/records';
import { sizeOf } from '../downloads/fetch-one';
import type { VoiceFiles } from '../hosts/speech-toolkit';
import { archiveOf, type VoiceEntry } from './catalogue';

export const RECORD = '.verified';
const RULES = ['date.fst', 'phone.fst', 'number.fst', 'new_heteronym.fst'];

export interface Reading {
  /** "text": the voice is handed letters instead of sounds. */
  type: 'espeak' | 'text';
  /** How espeak-ng calls its language. */
  espeak: string;
}

export interface InstallRecord extends Reading {
  at: string;
  /** Sizes of the model and of its tokens. */
  onnx: number;
  tokens: number;
}

function readRecord(file: string): Record<string, unknown> | null {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    return null;
  }
  try {
    const record: unknown = JSON.parse(text);
    return isRecord(record) ? record : {};
  } catch {
    return {};
  }
}

const isName = (value: unknown): value is string => typeof value === 'string' && value !== '';

export const modelName = ({ id, kind }: VoiceEntry) => (kind === 'melo' ? 'model.onnx' : `${id}.onnx`);

/** What a voice tells of itself. */
export function describe(folder: string, { id }: VoiceEntry): Partial<Reading> {
  const told = readRecord(path.join(folder, `${id}.onnx.json`)) ?? {};
  const espeak = isRecord(told.espeak) ? told.espeak.voice : undefined;
  const named = [espeak, told.phonemizer === 'espeak' ? told.text_language : undefined].find(isName);
  return { type: told.phoneme_type === 'text' ? 'text' : 'espeak', ...(named && { espeak: named }) };
}

/** The voices that lie in a folder. `developed`: as they come out of their archives, and nobody has installed them. */
export function voiceFiles(folder: string, developed: boolean) {
  const dirOf = (entry: VoiceEntry) => path.join(folder, developed ? archiveOf(entry) : entry.id);

  return {
    dirOf,

    installed(entry: VoiceEntry): boolean {
      const dir = dirOf(entry);
      const model = sizeOf(path.join(dir, modelName(entry)));
      // Asked for each language at every change in a call, and most voices are not there.
      if (model <= 0) return false;
      const sizes = [model, sizeOf(path.join(dir, 'tokens.txt'))];
      if (developed) return sizes.every((size) => size > 0);
      const record = readRecord(path.join(dir, RECORD));
      if (!record) return false;
      const expected = record.onnx ? [record.onnx, record.tokens] : entry.was;
      return expected !== undefined && sizes.every((size, index) => size === expected[index]);
    },

    readingOf(entry: VoiceEntry, language: string): Reading {
      const dir = dirOf(entry);
      const record = readRecord(path.join(dir, RECORD)) ?? {};
      const told = describe(dir, entry);
      const type = isName(record.type) ? record.type : told.type;
      return {
        type: type === 'text' ? 'text' : 'espeak',
        espeak: isName(record.espeak) ? record.espeak : (told.espeak ?? entry.espeak ?? language),
      };
    },

    /** What the speech toolkit loads. */
    partsOf(entry: VoiceEntry): VoiceFiles {
      const dir = dirOf(entry);
      const parts = {
        model: path.join(dir, modelName(entry)),
        tokens: path.join(dir, 'tokens.txt'),
        threads: entry.threads ?? 1,
      };
      if (entry.kind !== 'melo') return parts;
      const rules = RULES.map((name) => path.join(dir, name)).filter((file) => existsSync(file));
      return { ...parts, lexicon: path.join(dir, 'lexicon.txt'), ...(rules.length && { ruleFsts: rules.join(',') }) };
    },
  };
}
