import { type LanguageRow, MURVO_SPEAK, spokenCode, writtenCode } from '../../shared/languages';
import type { PublicSettings } from '../../shared/settings';
import type { Choices } from './choices';

export interface PairsPorts {
  choices: Pick<Choices, 'value' | 'setPick'>;
  settings(): Readonly<Partial<PublicSettings>>;
  saveSettings(changed: Partial<PublicSettings>): void;
  uiLang(): string;
  langLabel(row: LanguageRow): string;
}

/** So many pairs stand in the row, and so many can be pinned. */
export const PAIRS_SHOWN = 3;

const fold = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();

/** "испан" finds Spanish in a Russian window. */
function nameIn(uiLanguage: string, code: string): string {
  const base = code.split(/[-_]/)[0];
  if (!base || base === 'auto') return '';
  try {
    return new Intl.DisplayNames([uiLanguage], { type: 'language' }).of(base) ?? '';
  } catch {
    return '';
  }
}

/** What is spoken and what is written, as one choice. A pair's key is "ru>en", with "auto" and "same" for the rules. */
export function createPairs(ports: PairsPorts) {
  const { choices, settings } = ports;
  const pairKey = (from: string, to: string) => `${from || 'auto'}>${to || 'same'}`;
  const pinned = (): readonly string[] => {
    const saved: unknown = settings().pinnedLangPairs;
    return Array.isArray(saved) ? saved : [];
  };

  function frequent(): string[] {
    const kept = pinned();
    return Object.entries(settings().langPairUses ?? {})
      .filter(([key]) => !kept.includes(key))
      .sort(([, a], [, b]) => b - a)
      .slice(0, Math.max(0, PAIRS_SHOWN - kept.length))
      .map(([key]) => key);
  }

  function choose(from: string, to: string) {
    choices.setPick('source', from);
    choices.setPick('output', to === 'same' ? '' : to);
  }

  return {
    currentPairKey: () => pairKey(choices.value('source'), choices.value('output')),
    /** The pinned ones, then those that are used most. */
    shown: () => [...pinned(), ...frequent()],
    isFull: () => pinned().length >= PAIRS_SHOWN,
    choose: (key: string) => choose(...(key.split('>') as [string, string])),

    pin(from: string, to: string) {
      const key = pairKey(from, to);
      if (!pinned().includes(key)) ports.saveSettings({ pinnedLangPairs: [...pinned(), key].slice(-PAIRS_SHOWN) });
    },

    swapLanguages() {
      const spoken = choices.value('source') || 'auto';
      const next = spokenCode(choices.value('output') || spoken);
      choose(MURVO_SPEAK.some(([code]) => code === next) ? next : 'auto', spoken === 'auto' ? '' : writtenCode(spoken));
    },

    langMatches(row: LanguageRow, query: string): boolean {
      const [code, english, native] = row;
      const names = [english, native, code, ports.langLabel(row), nameIn(ports.uiLang(), code)];
      return fold(names.join(' ')).includes(fold(query.trim()));
    },
  };
}
