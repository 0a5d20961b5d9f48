/*
 * Moves a person's belongings between accounts and reads them from an export file. belongingsOf
 * picks them from an account, readBelongings builds them from untyped fields, and bring merges
 * either kind into an account. Reading throws at the first bad value and touches no account, so a
 * refused file leaves nothing half imported.
 */
import { type Fields, isRecord, Refusal, textList } from './input';
import { type Account, type JournalEntry, type Note, newId, type Person, type Role } from './state';

/** What a person takes along, brings back, or carries from one account into another. */
export interface Belongings {
  history: JournalEntry[];
  corrections: Account['corrections'];
  dictionary: string[];
  notes: Note[];
  personas: Person[];
  roles: Role[];
}

/**
 * The dictionary size up to which bring adds words.
 */
const WORDS = 200;

/**
 * Hands out the account's own arrays, not copies, so a change to them changes the account.
 */
export const belongingsOf = ({ history, corrections, dictionary, notes, personas, roles }: Account): Belongings => ({
  history,
  corrections,
  dictionary,
  notes,
  personas,
  roles,
});

/** Adds what is not there yet, and tells how much that was. */
export function bring(account: Account, goods: Belongings) {
  const missing = <T>(own: T[], other: T[], key: (item: T) => string) => {
    const known = new Set(own.map(key));
    return other.filter((item) => !known.has(key(item)));
  };
  const history = missing(account.history, goods.history, ({ id }) => id);
  // Corrections have no id, so the whole entry serves as the key.
  const corrections = missing(account.corrections, goods.corrections, (item) => JSON.stringify(item));
  // Case is ignored: "Anna" is not added beside "anna".
  const words = missing(account.dictionary, goods.dictionary, (word) => word.toLowerCase());
  // With 195 words present and 10 new ones, the first 5 go in. Without the floor at 0, a fuller
  // dictionary would give a negative end, and slice would then count from the back.
  const terms = words.slice(0, Math.max(0, WORDS - account.dictionary.length));
  account.history.push(...history);
  // Restores the newest-first order of the history; ISO times in UTC sort correctly as text.
  account.history.sort((one, other) => other.created_at.localeCompare(one.created_at));
  account.corrections.push(...corrections);
  account.dictionary.push(...terms);
  account.notes.push(...missing(account.notes, goods.notes, ({ id }) => id));
  account.personas.push(...missing(account.personas, goods.personas, ({ id }) => id));
  account.roles.push(...missing(account.roles, goods.roles, ({ id }) => id));
  return {
    history_imported: history.length,
    edits_imported: corrections.length,
    dictionary_terms_added: terms.length,
  };
}

const foreign = () => new Refusal(422, 'This file is not an export of this service.');

/**
 * A missing or null list counts as empty, but a value of another type, or one entry that is no
 * record, refuses the whole file.
 */
function records<T>(fields: Fields, name: string, read: (item: Fields) => T): T[] {
  const value = fields[name] ?? [];
  if (!Array.isArray(value)) throw foreign();
  return value.map((item: unknown) => {
    if (!isRecord(item)) throw foreign();
    return read(item);
  });
}

function text(item: Fields, name: string): string {
  const value = item[name];
  if (typeof value !== 'string') throw foreign();
  return value;
}

/**
 * Rewrites a time in UTC, so 12:00+02:00 becomes 10:00:00.000Z; the text sort in bring relies on
 * this one form.
 */
function time(item: Fields, name: string): string {
  const value = Date.parse(text(item, name));
  if (Number.isNaN(value)) throw foreign();
  return new Date(value).toISOString();
}

/**
 * An id in the form newId makes is kept, so bring recognises the item on a second import. Any
 * other is replaced, and the item then counts as new.
 */
function id(item: Fields): string {
  const value = text(item, 'id');
  return /^[0-9a-f]{32}$/.test(value) ? value : newId();
}

const person = (item: Fields): Person => ({ id: id(item), name: text(item, 'name'), note: text(item, 'note') });

/** Checks a whole file before anything of it is taken in. */
export function readBelongings(fields: Fields): Belongings {
  // Fields are picked by name, so whatever else an entry holds is dropped, such as a note's
  // source_history_id.
  return {
    history: records(fields, 'history', (item) => ({
      id: id(item),
      created_at: time(item, 'created_at'),
      raw_text: text(item, 'raw_text'),
      final_text: text(item, 'final_text'),
      source_lang: text(item, 'source_lang'),
      target_lang: text(item, 'target_lang'),
      tone: text(item, 'tone'),
      // The sound itself does not travel.
      voice: false,
    })),
    corrections: records(fields, 'corrections', (item) => ({
      before: text(item, 'before'),
      after: text(item, 'after'),
      at: time(item, 'at'),
    })),
    dictionary: 'dictionary' in fields ? textList(fields, 'dictionary') : [],
    notes: records(fields, 'notes', (item) => ({
      id: id(item),
      title: text(item, 'title'),
      body: text(item, 'body'),
      pinned: item.pinned === true,
      created_at: time(item, 'created_at'),
      updated_at: time(item, 'updated_at'),
    })),
    personas: records(fields, 'personas', person),
    roles: records(fields, 'roles', (item) => ({ ...person(item), preset: text(item, 'preset') })),
  };
}

/**
 * Both must match exactly: older and newer versions are refused, and so is a version written as
 * text.
 */
export function checkFormat(fields: Fields, format: string, version: number) {
  if (fields.format !== format || fields.schema_version !== version) throw foreign();
}
