import type { HistoryEntry } from '../../shared/journal';
import { spokenCode } from '../../shared/languages';

export interface LanguagePair {
  from: string;
  to: string;
}

export type Spoken = Partial<
  Pick<HistoryEntry, 'source_lang' | 'target_lang' | 'output_language' | 'raw_text' | 'final_text'>
>;

/** Latin is not among them: too many languages share it. */
const SCRIPTS: readonly (readonly [code: string, letters: RegExp])[] = [
  ['HY', /[\u0531-\u058f]/g],
  ['RU', /[\u0400-\u04ff]/g],
  ['KA', /[\u10a0-\u10ff]/g],
  ['EL', /[\u0370-\u03ff]/g],
  ['HE', /[\u0590-\u05ff]/g],
  ['AR', /[\u0600-\u06ff]/g],
  ['JA', /[\u3040-\u30ff]/g],
  ['KO', /[\uac00-\ud7af]/g],
  ['ZH', /[\u4e00-\u9fff]/g],
  ['TH', /[\u0e00-\u0e7f]/g],
  ['HI', /[\u0900-\u097f]/g],
];
const count = (text: string, letters: RegExp) => text.match(letters)?.length ?? 0;

/** The language that a text's letters speak for, if a good part of them does. */
function scriptOf(text: string): string {
  const letters = count(text, /\p{L}/gu);
  let best = { code: '', found: 0 };
  for (const [code, script] of SCRIPTS) {
    const found = count(text, script);
    if (found > best.found) best = { code, found };
  }
  // Brand names in Latin leave a Russian sentence Russian; a few Cyrillic letters make no text Russian.
  if (best.found * 4 < letters) return '';
  if (best.code === 'RU') return /[іїєґ]/i.test(text) ? 'UK' : 'RU';
  if (best.code === 'ZH') return /[\u3040-\u30ff]/.test(text) ? 'JA' : 'ZH';
  return best.code;
}

/** Empty when it was not translated. */
export function translatedTo({ target_lang, output_language }: Spoken): string {
  const written = (target_lang || output_language || '').toLowerCase();
  return ['same', 'hy'].includes(written) ? '' : spokenCode(written);
}

/** A dictation's languages as a person reads them, in capital codes. */
export function langsOf(entry: Spoken): LanguagePair {
  const spoken = (entry.source_lang ?? '').toLowerCase();
  const from =
    spoken && spoken !== 'auto' ? spoken.toUpperCase() : scriptOf(entry.raw_text || entry.final_text || '') || 'AUTO';
  return { from, to: translatedTo(entry).toUpperCase() || from };
}

/** What the text is written in, as the service is told it. Empty: nobody can tell. */
export const writtenIn = (entry: Spoken) => langsOf(entry).to.toLowerCase().replace('auto', '');
