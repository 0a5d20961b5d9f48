import { existsSync, readFileSync, renameSync } from 'node:fs';
import path from 'node:path';
import { DEFAULT_SETTINGS, type Settings, usableSettings } from '../shared/settings';
import { DEFAULT_API_BASE_URL } from './constants';
import { codeOf, reasonOf } from './errors';
import { readLasting, removeLasting, replaceFileSync, replaceLasting } from './files';
import type { Logger } from './logger';
import { isRecord } from './records';

export interface Session {
  token: string;
  /** None for an account without an address. */
  email: string | null;
  /** The address of the service that issued the token; older files don't tell it. */
  service: string | null;
}

export interface Clip {
  text: string;
  /** Milliseconds since 1970; 0 or below when unknown. */
  at: number;
  /** Who was signed in; see `ownerOf`. Empty: nobody. Older versions do not say. */
  owner?: string;
}

export interface StorePorts {
  logger: Pick<Logger, 'warn' | 'error'>;
  keyring: { available(): boolean; encrypt(text: string): Uint8Array; decrypt(bytes: Uint8Array): string };
  defaultShortcut: string;
}

export type Store = ReturnType<typeof createStore>;

/** What outlives a run: settings, the session, the clipboard history. Nothing here throws. */
export function createStore({ logger, keyring, defaultShortcut }: StorePorts) {
  const defaults: Readonly<Settings> = {
    ...DEFAULT_SETTINGS,
    globalShortcut: defaultShortcut,
    apiBaseUrl: DEFAULT_API_BASE_URL,
  };
  let settingsFile = '';
  let sessionFile = '';
  let clipboardFile = '';
  /** The file holds choices that could not be read: the first save puts it aside. */
  let settingsUnreadable = false;

  // Unknown keys stay: a file may hold what a newer version knows.
  const overDefaults = ({ activationMode: _legacy, ...stored }: Record<string, unknown>) =>
    structuredClone({ ...defaults, ...stored }) as Settings;

  function encryptionAvailable(): boolean {
    try {
      return keyring.available();
    } catch {
      return false;
    }
  }

  const remove = (file: string) => {
    try {
      removeLasting(file);
    } catch {
      // Nobody could do anything about it.
    }
  };

  return {
    DEFAULT_SETTINGS: defaults,

    init(userDataDir: string) {
      settingsFile = path.join(userDataDir, 'settings.json');
      sessionFile = path.join(userDataDir, 'session.bin');
      clipboardFile = path.join(userDataDir, 'clipboard.json');
    },

    loadSettings(): Settings {
      try {
        const stored: unknown = JSON.parse(readFileSync(settingsFile, 'utf8'));
        if (isRecord(stored)) return overDefaults(usableSettings(stored));
        settingsUnreadable = true;
      } catch (failure) {
        settingsUnreadable = codeOf(failure) !== 'ENOENT';
      }
      return overDefaults({});
    },

    /** Takes the whole record; gives it back as written. */
    saveSettings(record: Settings): Settings {
      const settings = overDefaults({ ...record });
      try {
        if (settingsUnreadable && existsSync(settingsFile)) renameSync(settingsFile, `${settingsFile}.bad`);
        settingsUnreadable = false;
        replaceFileSync(settingsFile, JSON.stringify(settings, null, 2));
      } catch (failure) {
        logger.error(`failed to write settings.json: ${reasonOf(failure)}`);
      }
      return settings;
    },

    encryptionAvailable,

    /**
     * The one in force, and those of other services. False: they live in memory only. An older version reads token and
     * e-mail alone, so nobody else's may stand in their place.
     */
    saveSessions(inForce: Session | undefined, others: readonly Session[] = []): boolean {
      if (!encryptionAvailable()) {
        logger.warn('keyring encryption is unavailable; the token is kept in memory only');
        return false;
      }
      try {
        const sealed = keyring.encrypt(JSON.stringify({ ...inForce, ...(others.length > 0 && { others }) }));
        replaceLasting(sessionFile, Buffer.from(sealed).toString('base64'));
        return true;
      } catch (failure) {
        logger.error(`failed to persist session: ${reasonOf(failure)}`);
        return false;
      }
    },

    /** The one that was in force comes first. */
    loadSessions(): Session[] {
      if (!encryptionAvailable()) return [];
      let sealed: string;
      try {
        sealed = readLasting(sessionFile);
      } catch {
        return [];
      }
      try {
        const stored: unknown = JSON.parse(keyring.decrypt(Buffer.from(sealed, 'base64')));
        const others = isRecord(stored) && Array.isArray(stored.others) ? stored.others : [];
        // One version wrote a bare list.
        return (Array.isArray(stored) ? stored : [stored, ...others]).flatMap(readSession);
      } catch {
        // Of another user or computer, or the keyring was reset.
        logger.warn('could not decrypt session; clearing it');
        remove(sessionFile);
        return [];
      }
    },

    clearSessions: () => remove(sessionFile),

    /** Newest first, as stored. */
    loadClipboard(): Clip[] {
      try {
        const stored: unknown = JSON.parse(readFileSync(clipboardFile, 'utf8'));
        return Array.isArray(stored) ? stored.flatMap(readClip) : [];
      } catch {
        return [];
      }
    },

    saveClipboard(clips: readonly Clip[]) {
      try {
        replaceFileSync(clipboardFile, JSON.stringify(clips));
      } catch (failure) {
        logger.warn(`failed to write clipboard.json: ${reasonOf(failure)}`);
      }
    },

    forgetClipboard: () => remove(clipboardFile),
  };
}

function readSession(stored: unknown): Session[] {
  if (!isRecord(stored) || typeof stored.token !== 'string' || !stored.token) return [];
  const textOrNone = (value: unknown) => (typeof value === 'string' ? value : null);
  return [{ token: stored.token, email: textOrNone(stored.email), service: textOrNone(stored.service) }];
}

/** An older form of the file held bare texts, newest first: they keep their order below every dated clip. */
function readClip(stored: unknown, index: number): Clip[] {
  if (typeof stored === 'string') return [{ text: stored, at: 0 - index }];
  if (!isRecord(stored) || typeof stored.text !== 'string') return [];
  const at = typeof stored.at === 'number' || typeof stored.at === 'string' ? Number(stored.at) : 0;
  const owner = typeof stored.owner === 'string' ? stored.owner : undefined;
  return [{ text: stored.text, at: Number.isFinite(at) ? at : 0, owner }];
}
