import { type LanguageRow, MURVO_SPEAK, MURVO_WRITE, spokenCode } from '../../shared/languages';
import type { PublicSettings } from '../../shared/settings';

export interface FavouritesPorts {
  settings(): Readonly<Partial<PublicSettings>>;
  saveSettings(changed: Partial<PublicSettings>): void;
}

/** "Detect automatically" and "same as spoken" are rules, not languages: they stay in front. */
export const isRule = ([code]: LanguageRow) => code === 'auto' || code === '';

export function orderByFavorites(rows: readonly LanguageRow[], favourites: readonly string[]): readonly LanguageRow[] {
  const first = favourites.flatMap((code) => rows.filter((row) => !isRule(row) && spokenCode(row[0]) === code));
  if (first.length === 0) return rows;
  return [...rows.filter(isRule), ...first, ...rows.filter((row) => !isRule(row) && !first.includes(row))];
}

/** The person's own languages, which every list of languages shows first. */
export function createFavourites({ settings, saveSettings }: FavouritesPorts) {
  const codes = (): readonly string[] => {
    const saved: unknown = settings().favoriteLanguages;
    return Array.isArray(saved) ? saved : [];
  };
  return {
    codes,
    isFavourite: (code: string) => codes().includes(code),
    speak: () => orderByFavorites(MURVO_SPEAK, codes()),
    write: () => orderByFavorites(MURVO_WRITE, codes()),
    /** Their rows in the order in which they were marked. */
    rows: () => codes().flatMap((code) => MURVO_SPEAK.filter((row) => row[0] === code && !isRule(row))),

    toggleFavLang(code: string) {
      const before = codes();
      const next = before.includes(code) ? before.filter((other) => other !== code) : [...before, code];
      saveSettings({ favoriteLanguages: next });
    },
  };
}
