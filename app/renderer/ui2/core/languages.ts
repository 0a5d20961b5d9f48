import { html, type TemplateResult } from 'lit-html';
import type { HistoryEntry } from '../../../shared/journal';
import { MURVO_SPEAK, MURVO_WRITE, spokenCode } from '../../../shared/languages';
import type { Join } from '../u2';

export interface LanguagePair {
  from: string;
  to: string;
}

type Spoken = Partial<
  Pick<HistoryEntry, 'source_lang' | 'target_lang' | 'output_language' | 'raw_text' | 'final_text'>
>;

declare module '../u2' {
  interface U2 {
    /** A dictation's languages as a person reads them, in capital codes. */
    langsOf(entry: Spoken): LanguagePair;
    flagOf(code: string): string;
    /** The pair as a chip: one side when both are the same. */
    lp(from?: string, to?: string): TemplateResult;
  }
}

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
export function scriptOf(text: string): string {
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

export function langsOf(entry: Spoken): LanguagePair {
  const spoken = (entry.source_lang ?? '').toLowerCase();
  const written = (entry.target_lang || entry.output_language || '').toLowerCase();
  const from =
    spoken && spoken !== 'auto' ? spoken.toUpperCase() : scriptOf(entry.raw_text || entry.final_text || '') || 'AUTO';
  if (!written || written === 'same' || written === 'hy') return { from, to: from };
  return { from, to: spokenCode(written).toUpperCase() };
}

export function flagOf(code: string): string {
  const row = [...MURVO_SPEAK, ...MURVO_WRITE].find(([known, , , flag]) => known === code && flag);
  return row?.[3] ?? (code === 'auto' ? '🌐' : '');
}

export const joinLanguages: Join<'langsOf' | 'flagOf' | 'lp'> = () => {
  const side = (code: string) => html`<span class="flag">${flagOf(code.toLowerCase())}</span>${code}`;
  return {
    langsOf,
    flagOf,
    lp(from, to) {
      const spoken = (from || 'auto').toUpperCase();
      const written = (to || spoken).toUpperCase();
      return spoken === written
        ? html`<span class="lp">${side(spoken)}</span>`
        : html`<span class="lp">${side(spoken)}<span class="arr">→</span>${side(written)}</span>`;
    },
  };
};
