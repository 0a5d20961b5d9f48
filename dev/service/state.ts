import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { open, rename } from 'node:fs/promises';
import path from 'node:path';

export interface JournalEntry {
  id: string;
  created_at: string;
  raw_text: string;
  final_text: string;
  source_lang: string;
  target_lang: string | null;
  seconds: number;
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
  history: JournalEntry[];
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
