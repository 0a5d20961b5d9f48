export type PluralForms = { readonly [category: string]: string };
export type TextTable = { readonly [key: string]: string | PluralForms | undefined };
export type TextTables = { readonly [language: string]: TextTable | undefined };
export type PhraseTables = {
  readonly [language: string]: { readonly [phrase: string]: string | undefined } | undefined;
};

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

export function pluralText(tables: TextTables, language: string, key: string, count: number): string {
  const forms = own(own(tables, language) ?? tables.en, key) ?? own(tables.en, key);
  if (!forms || typeof forms === 'string') return String(count);
  const form = forms[pluralCategory(language, count)] ?? forms.other ?? forms.one ?? '%1$d';
  return form.replace('%1$d', String(count));
}

/** Puts values into "%1", "%2" …; a placeholder without a value stays as written. */
function fill(text: string, values: readonly unknown[]): string {
  return text.replace(/%(\d)/g, (placeholder, digit) => String(values[Number(digit) - 1] ?? placeholder));
}

/** The newer window and the pill name a text by its Russian phrase. */
export function findPhrase(
  tables: PhraseTables,
  language: string,
  phrase: string,
  ...values: readonly unknown[]
): string {
  const text = language === 'ru' ? phrase : own(own(tables, language), phrase) || own(tables.en, phrase) || phrase;
  return values.length ? fill(text, values) : text;
}

/** The phrase for a number: three Russian forms, two English ones for every other language. */
export function pluralPhrase(
  tables: PhraseTables,
  language: string,
  count: number,
  russian: readonly [one: string, few: string, many: string],
  english: readonly [one: string, other: string],
): string {
  if (language !== 'ru') return findPhrase(tables, language, english[count === 1 ? 0 : 1]);
  const [one, few, many] = russian;
  const form = pluralCategory('ru', count);
  return form === 'one' ? one : form === 'few' ? few : many;
}
