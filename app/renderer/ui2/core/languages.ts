import { html, type TemplateResult } from 'lit-html';
import { MURVO_SPEAK, MURVO_WRITE } from '../../../shared/languages';
import { type LanguagePair, langsOf, type Spoken } from '../../kit/languages';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** A dictation's languages as a person reads them, in capital codes. */
    langsOf(entry: Spoken): LanguagePair;
    flagOf(code: string): string;
    /** The pair as a chip: one side when both are the same. */
    lp(from?: string, to?: string): TemplateResult;
  }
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
