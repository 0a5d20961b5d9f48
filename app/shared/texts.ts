export type PluralForms = { readonly [category: string]: string };
export type TextTable = { readonly [key: string]: string | PluralForms | undefined };
export type TextTables = { readonly [language: string]: TextTable | undefined };

export type PlatformSuffix = '' | 'Mac' | 'Win';

export function platformSuffix(platform: string): PlatformSuffix {
  return platform === 'darwin' ? 'Mac' : platform === 'win32' ? 'Win' : '';
}

// Languages and keys also come from settings and ids: "constructor" must find nothing.
const own = <T>(record: { readonly [name: string]: T | undefined } | undefined, name: string) =>
  record && Object.hasOwn(record, name) ? record[name] : undefined;

/** The text of a key, its platform's own wording first; a key that no table holds comes back as it is. */
export function findText(tables: TextTables, language: string, key: string, suffix: PlatformSuffix = ''): string {
  const table = own(tables, language) ?? tables.en;
  const twin = suffix ? (own(table, key + suffix) ?? own(tables.en, key + suffix)) : undefined;
  const found = twin ?? own(table, key);
  return typeof found === 'string' ? found : textOr(own(tables.en, key), key);
}

const textOr = (value: string | PluralForms | undefined, otherwise: string) =>
  typeof value === 'string' && value ? value : otherwise;

function pluralCategory(language: string, count: number): string {
  try {
    return new Intl.PluralRules(language).select(count);
  } catch {
    return 'other';
  }
}

const formFor = (forms: PluralForms, language: string, count: number) =>
  forms[pluralCategory(language, count)] ?? forms.other ?? forms.one ?? '';

export function pluralText(tables: TextTables, language: string, key: string, count: number): string {
  const forms = own(own(tables, language) ?? tables.en, key) ?? own(tables.en, key);
  if (!forms || typeof forms === 'string') return String(count);
  return formFor(forms, language, count).replace('%1$d', String(count));
}

/** The page engine's tables for numbers take 5 MB, and small ones look alike in all languages of the program. */
const numberText = (value: number, language: string) =>
  Number.isInteger(value) && Math.abs(value) < 1000 ? String(value) : value.toLocaleString(language);

/** Puts values into "%1", "%2" …, numbers as the language writes them; a placeholder without a value stays as written. */
function fill(text: string, language: string, values: readonly unknown[]): string {
  return text.replace(/%(\d)/g, (placeholder, digit) => {
    const value = values[Number(digit) - 1] ?? placeholder;
    return typeof value === 'number' ? numberText(value, language) : String(value);
  });
}

/**
 * The newer window and the pill name a text by its Russian phrase. Where a text has forms, they go by the first value.
 */
export function findPhrase(
  tables: TextTables,
  language: string,
  phrase: string,
  ...values: readonly unknown[]
): string {
  const found = own(own(tables, language), phrase) || (language !== 'ru' && own(tables.en, phrase)) || phrase;
  const text = typeof found === 'string' ? found : formFor(found, language, Number(values[0]));
  return values.length ? fill(text, language, values) : text;
}
