import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { reasonOf } from '../core/errors';
import { replaceFileSync } from '../core/files';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import { ApiError } from '../service/answers';
import type { AppTag } from '../shared/records';

const HISTORY_APPS_MAX = 2500;
const PUSH_DELAY_MS = 4000;
const PULL_MS = 60_000;
const CHUNK = 400;
/** What the service keeps; `at` and `up` are this computer's own. */
const HISTORY_APP_FIELDS = ['name', 'c', 'l', 'cls', 'ear', 'ms', 'earMs', 'writerMs'] as const;

export interface HistoryFacts {
  ear: 'cloud' | 'local';
  /** From the key-up to the text in its place. */
  ms: number;
  earMs?: number;
  writerMs?: number;
}

/**
 * A dictation's program and times. `at`: written here then, 1 when another computer did; `up`: 1 once sent; `owner`: the
 * only account that it is sent to and shown to.
 */
export type HistoryEntry = Readonly<Record<string, unknown>>;

interface HistoryAppsService {
  get(token: string): Promise<unknown>;
  set(token: string, items: readonly { id: string; app: unknown }[]): Promise<unknown>;
}

export interface HistoryAppsPorts {
  userData: string;
  logger: Pick<Logger, 'info' | 'warn'>;
  /** Null when signed out. */
  token(): string | null;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
  /** The one that the token is for, asked together with it. */
  service(): HistoryAppsService;
  handleUnauthorized(token: string): void;
}

export type HistoryApps = ReturnType<typeof createHistoryApps>;

/** Where each dictation went, which the service's journal does not know, by journal id. */
export function createHistoryApps(ports: HistoryAppsPorts) {
  const { userData, logger, token, owner, handleUnauthorized } = ports;
  const file = join(userData, 'history-apps.json');
  let entries: Map<string, HistoryEntry> | undefined;
  let pushTimer: NodeJS.Timeout | undefined;
  let pulledAt = 0;
  let pulledFor: string | null = null;
  let run: Promise<boolean> | null = null;

  function load(): Map<string, HistoryEntry> {
    entries ??= new Map(readEntries(file));
    return entries;
  }

  function save(): void {
    try {
      replaceFileSync(file, JSON.stringify(Object.fromEntries(load())), 0o600);
    } catch (failure) {
      logger.warn(`history-apps not saved: ${reasonOf(failure)}`);
    }
  }

  /** Entries are replaced, never changed: one rewritten while it is being sent counts as unsent. */
  function write(id: string, fields: object, at: unknown): void {
    load().set(id, { ...load().get(id), ...fields, at, up: 0, owner: owner() });
  }

  function dropOldest(): void {
    const map = load();
    if (map.size <= HISTORY_APPS_MAX) return;
    const time = (entry: HistoryEntry) => (typeof entry.at === 'number' ? entry.at : 0);
    const oldest = [...map].sort(([, a], [, b]) => time(a) - time(b)).slice(0, map.size - HISTORY_APPS_MAX);
    for (const [id] of oldest) map.delete(id);
  }

  function schedulePush(): void {
    clearTimeout(pushTimer);
    pushTimer = setTimeout(() => void sync({ pull: false }), PUSH_DELAY_MS);
  }

  const isTheirs = (entry: HistoryEntry) => !entry.owner || entry.owner === owner();

  async function push(service: HistoryAppsService, secret: string, changed: () => void): Promise<void> {
    const unsent = [...load()].filter(([, entry]) => !entry.up && (entry.name || entry.ear) && isTheirs(entry));
    for (let start = 0; start < unsent.length; start += CHUNK) {
      const chunk = unsent.slice(start, start + CHUNK);
      await service.set(
        secret,
        chunk.map(([id, entry]) => ({ id, app: sentFields(entry) })),
      );
      for (const [id, entry] of chunk) {
        if (load().get(id) === entry) load().set(id, { ...entry, up: 1 });
      }
      changed();
    }
  }

  async function pull(
    service: HistoryAppsService,
    secret: string,
    whose: string | null,
    changed: () => void,
  ): Promise<void> {
    const answer = await service.get(secret);
    pulledAt = Date.now();
    pulledFor = whose;
    const known = new Set([...load().keys()].map(plainId));
    const theirs = isRecord(answer) && isRecord(answer.apps) ? answer.apps : {};
    for (const [id, entry] of Object.entries(theirs)) {
      if (!isRecord(entry) || known.has(plainId(id))) continue;
      load().set(id, { ...entry, up: 1, at: 1, owner: whose });
      changed();
    }
  }

  async function exchange(secret: string, wantsPull: boolean): Promise<boolean> {
    const service = ports.service();
    const whose = owner();
    let hasChanged = false;
    const changed = () => {
      hasChanged = true;
    };
    try {
      await push(service, secret, changed);
      const isDue = pulledFor !== whose || Date.now() - pulledAt >= PULL_MS;
      if (wantsPull && isDue) await pull(service, secret, whose, changed);
    } catch (failure) {
      if (failure instanceof ApiError && failure.status === 401) handleUnauthorized(secret);
      else logger.info(`history-apps sync skipped: ${reasonOf(failure)}`);
    }
    if (hasChanged) save();
    return hasChanged;
  }

  /** Whether the map changed. Callers during a run share it. Never fails. */
  async function sync({ pull: wantsPull = true } = {}): Promise<boolean> {
    const secret = token();
    if (!secret) return false;
    run ??= exchange(secret, wantsPull).finally(() => {
      run = null;
    });
    return run;
  }

  return {
    all: (): Record<string, HistoryEntry> => Object.fromEntries([...load()].filter(([, entry]) => isTheirs(entry))),

    /** Everybody who has dictated on this computer. */
    owners: () => new Set([...load().values()].flatMap(({ owner: of }) => (typeof of === 'string' ? [of] : []))),

    rememberHistoryApp(historyId: string | null | undefined, app: AppTag | null | undefined): void {
      if (!historyId || !app) return;
      write(historyId, app, Date.now());
      dropOldest();
      save();
      schedulePush();
    },

    rememberHistoryFacts(historyId: string | null | undefined, facts: HistoryFacts | null | undefined): void {
      if (!historyId || !facts) return;
      write(historyId, facts, load().get(historyId)?.at ?? Date.now());
      save();
      schedulePush();
    },

    syncHistoryApps: sync,
  };
}

function readEntries(file: string): [string, HistoryEntry][] {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (!isRecord(stored)) return [];
    return Object.entries(stored).flatMap(([id, entry]) => (isRecord(entry) ? [[id, entry]] : []));
  } catch {
    return [];
  }
}

const sentFields = (entry: HistoryEntry) =>
  Object.fromEntries(
    HISTORY_APP_FIELDS.map((field) => [field, entry[field]]).filter(([, value]) => value != null && value !== ''),
  );

/** Journal ids come with and without dashes, and in either case. */
const plainId = (id: string) => id.replaceAll('-', '').toLowerCase();
