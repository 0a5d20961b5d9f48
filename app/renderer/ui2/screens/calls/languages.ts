import { MURVO_SPEAK, MURVO_WRITE, spokenCode, writtenCode } from '../../../../shared/languages';

/** Names a language in the window's own, which `lang` tells. */
export function createLanguageNames(lang: () => string) {
  let known: { lang: string; names: Intl.DisplayNames } | undefined;

  function named(code: string): string | undefined {
    const now = lang();
    if (known?.lang !== now) {
      known = { lang: now, names: new Intl.DisplayNames([now], { type: 'language', fallback: 'none' }) };
    }
    try {
      return known.names.of(code);
    } catch {
      // Not every code of ours is one that the page's engine takes.
      return undefined;
    }
  }

  return (code: string): string => {
    const name = named(spokenCode(code));
    if (name) return name.charAt(0).toLocaleUpperCase(lang()) + name.slice(1);
    const row =
      MURVO_SPEAK.find(([known]) => known === spokenCode(code)) ??
      MURVO_WRITE.find(([known]) => known === writtenCode(code));
    return row?.[2] ?? code.toUpperCase();
  };
}
