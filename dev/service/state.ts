import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { open, rename } from 'node:fs/promises';
import path from 'node:path';
import type { Axis } from './data/questions';

export interface JournalEntry {
  id: string;
  created_at: string;
  raw_text: string;
  final_text: string;
  source_lang: string;
  /** "hy" stands for: written in the language that was spoken. */
  target_lang: string;
  tone: string;
  voice: boolean;
}

export interface Person {
  id: string;
  name: string;
  note: string;
}

export interface Role extends Person {
  /** The profession it was made from. */
  preset: string;
}

export interface Note {
  id: string;
  title: string;
  body: string;
  pinned: boolean;
  created_at: string;
  updated_at: string;
  source_history_id?: string;
}

export interface VoiceCard {
  archetype: string;
  axes: Partial<Record<Axis, number>>;
  signature_moves: string[];
  avoid: string[];
  self_description: string;
  register_by_language: Record<string, string>;
}

export interface SupportMessage {
  id: string;
  sender: 'user' | 'support';
  is_bot: boolean;
  text: string;
  created_at: string;
  attachment_url?: string;
  attachment_mime?: string;
  attachment_name?: string;
}

/** Two versions of one text, one of them written with the person's card. */
export interface Duel {
  id: string;
  day: string;
  a: string;
  b: string;
  card: 'a' | 'b';
  open: boolean;
}

export interface Account {
  id: string;
  /** None for an account that the service made silently for a device. */
  email: string | null;
  email_verified: boolean;
  name: string;
  password: { salt: string; hash: string } | null;
  device: string | null;
  created_at: string;
  preferences: Record<string, unknown>;
  default_output_language: string | null;
  /** Newest first. */
  history: JournalEntry[];
  history_apps: Record<string, Record<string, unknown>>;
  /** How often each word was dictated. */
  lexicon: Record<string, number>;
  corrections: { before: string; after: string; at: string }[];
  dictionary: string[];
  professions: string[];
  excluded_terms: string[];
  about: string;
  banned_words: string[];
  roles: Role[];
  personas: Person[];
  family: string;
  notes: Note[];
  clipboard: { text: string; source: string; created_at: string }[];
  voice: string;
  card: VoiceCard | null;
  duels: { answered: number; wins: number; last: Duel | null };
  traits: { answers: Record<string, number>; dismissed: string[]; postponed: string[]; days: Record<string, number> };
  support: SupportMessage[];
  support_seen: number;
  /** Dictations written on the person's computer, by the key that the computer gave them. */
  reported: Record<string, string>;
}

export interface Token {
  account: string;
  issuedAt: number;
  expiresAt: number | null;
  /** When a successor was last handed out. */
  renewedAt: number | null;
}

export interface State {
  accounts: Account[];
  /** By the token's SHA-256: a stolen file signs nobody in. */
  tokens: Record<string, Token>;
}

export interface StateFile {
  state: State;
  /** Called after every change; writes soon, many changes at once. */
  changed(): void;
  flush(): Promise<void>;
}

export function newAccount(fields: Partial<Account> = {}): Account {
  return {
    id: randomUUID(),
    email: null,
    email_verified: false,
    name: '',
    password: null,
    device: null,
    created_at: new Date().toISOString(),
    preferences: {},
    default_output_language: null,
    history: [],
    history_apps: {},
    lexicon: {},
    corrections: [],
    dictionary: [],
    professions: [],
    excluded_terms: [],
    about: '',
    banned_words: [],
    roles: [],
    personas: [],
    family: 'auto',
    notes: [],
    clipboard: [],
    voice: 'm3',
    card: null,
    duels: { answered: 0, wins: 0, last: null },
    traits: { answers: {}, dismissed: [], postponed: [], days: {} },
    support: [],
    support_seen: 0,
    reported: {},
    ...fields,
  };
}

export const newId = () => randomBytes(16).toString('hex');
function load(file: string): State {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return { accounts: [], tokens: {} };
    throw error;
  }
  // Our own file: an unreadable one ends the start rather than being replaced by an empty one.
  const stored = JSON.parse(text) as State;
  return { tokens: stored.tokens, accounts: stored.accounts.map((account) => newAccount(account)) };
}

async function writeBeside(file: string, text: string) {
  const beside = `${file}.new`;
  const handle = await open(beside, 'w', 0o600);
  try {
    await handle.writeFile(text);
    await handle.sync();
  } finally {
    await handle.close();
  }
  await rename(beside, file);
}

/** Without a file, the state lives as long as the process. */
export function openState(file: string | undefined, log: (line: string) => void): StateFile {
  if (!file) return { state: { accounts: [], tokens: {} }, changed() {}, async flush() {} };
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const state = load(file);
  let dirty = false;
  let timer: NodeJS.Timeout | undefined;
  let writing: Promise<void> = Promise.resolve();

  function flush(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    writing = writing.then(async () => {
      if (!dirty) return;
      dirty = false;
      await writeBeside(file as string, JSON.stringify(state)).catch((error: unknown) => {
        dirty = true;
        log(`the state could not be saved: ${error instanceof Error ? error.message : String(error)}`);
      });
    });
    return writing;
  }

  return {
    state,
    changed() {
      dirty = true;
      timer ??= setTimeout(flush, 100).unref();
    },
    flush,
  };
}
