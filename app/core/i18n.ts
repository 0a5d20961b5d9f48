type PluralForms = { readonly [category: string]: string };
export type TextTable = { readonly [language: string]: { readonly [key: string]: string | PluralForms } | undefined };

export interface TextPorts {
  /** The same table and plural rule that the windows use. */
  table: TextTable;
  plural(language: string, key: string, count: number): string;
  /** The `uiLanguage` setting, read at each lookup. */
  language(): string | undefined;
}

export interface Texts {
  t(key: string): string;
  plural(language: string, key: string, count: number): string;
}

/** What the main process says to the person: tray, notices, sign-in errors. */
export function createTexts({ table, plural, language }: TextPorts): Texts {
  const textIn = (row: string, key: string) => {
    const text = table[row]?.[key];
    return typeof text === 'string' && text !== '' ? text : undefined;
  };
  return {
    t: (key) => textIn(language() || 'en', key) ?? textIn('en', key) ?? key,
    plural,
  };
}
