import { findText, pluralText, type TextTables } from '../shared/texts';
import { MURVO_I18N } from '../texts';

export interface Texts {
  t(key: string): string;
  plural(language: string, key: string, count: number): string;
}

/** What the main process says to the person. The language is the `uiLanguage` setting, read at each lookup. */
export const createTexts = (language: () => string | undefined, tables: TextTables = MURVO_I18N): Texts => ({
  // An empty translation is a missing one.
  t: (key) => findText(tables, language() || 'en', key) || findText(tables, 'en', key),
  plural: (spoken, key, count) => pluralText(tables, spoken, key, count),
});
