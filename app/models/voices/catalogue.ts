import { readFileSync } from 'node:fs';
import builtIn from './catalogue.json';

export interface VoiceEntry {
  /** The name that it was published under, and its folder's. */
  id: string;
  /** Of its archive. */
  bytes: number;
  sha256: string;
  /** The archive's name, when it does not follow from the id. */
  file?: string;
  /** How espeak-ng calls its language, unless the voice tells that itself. */
  espeak?: string;
  /** "melo": it reads its text itself. */
  kind?: string;
  /** Stands between two words of its sounds. */
  words?: string;
  threads?: number;
  /** Sizes of its model and tokens, for those that were installed before sizes were written down. */
  was?: readonly number[];
}

export interface VoiceCatalogue {
  /** The address that the archives lie under. */
  base: string;
  /** By language. */
  voices: Readonly<Record<string, VoiceEntry>>;
}

/** For trying the program with voices of one's own. */
export function readVoiceCatalogue(): VoiceCatalogue {
  const file = process.env.MURVO_VOICE_CATALOGUE;
  return file ? JSON.parse(readFileSync(file, 'utf8')) : builtIn;
}

/** The catalogue's name for a language; empty when it has no voice for it. */
export function langOf(code: string, { voices }: VoiceCatalogue): string {
  const language = code.toLowerCase();
  return [language, language.split('-')[0] ?? ''].find((known) => Object.hasOwn(voices, known)) ?? '';
}

export const archiveOf = ({ id, file }: VoiceEntry): string => file ?? `vits-piper-${id}`;
