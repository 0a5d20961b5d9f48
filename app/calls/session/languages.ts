import { code as translatorCode } from '../../models/translator/languages';
import type { CallSubtitles } from '..';
import { baseOf } from '../hearing/letters';
import type { CallsPorts } from './core';

/** What calls bring most often. */
const CALLS_COMMON = ['en', 'ru', 'zh', 'es', 'de', 'fr', 'ja', 'ko', 'it', 'pt', 'ar', 'hy', 'tr', 'uk', 'hi'];
const MOST = 12;

function nameOf(code: string, language: string): string {
  let name = code;
  try {
    name = new Intl.DisplayNames([language], { type: 'language' }).of(code) ?? code;
  } catch {
    // Its code has to do.
  }
  return name.charAt(0).toLocaleUpperCase(language) + name.slice(1);
}

/** A language in its own words. */
export function langLabel(code: string): string {
  const name = nameOf(code, code);
  return name.toLowerCase() === code.toLowerCase() ? code.toUpperCase() : name;
}

/** Both sides' languages, as the person chose them. */
export function createLanguages({ settings }: Pick<CallsPorts, 'settings'>) {
  const uiLanguage = () => baseOf(settings.current().uiLanguage) || 'en';
  const callsFrom = () => settings.current().callsFrom || 'auto';
  const callsTarget = () => settings.current().callsTo ?? uiLanguage();

  return {
    callsFrom,
    callsTarget,

    callsLangLists(): ReturnType<CallSubtitles['callsLangLists']> {
      const own = uiLanguage();
      const likely = [...settings.current().favoriteLanguages, own, ...CALLS_COMMON].map(baseOf);
      const known = [...new Set(likely)].filter((code) => code !== 'auto' && translatorCode(code)).slice(0, MOST);
      const languages = known.map((id) => ({ id, label: nameOf(id, own) }));
      return {
        from: [{ id: 'auto', label: '' }, ...languages],
        to: [{ id: '', label: '' }, ...languages],
        now: { from: callsFrom(), to: callsTarget() },
      };
    },
  };
}
