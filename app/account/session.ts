import type { Logger } from '../core/logger';
import type { Session, Store } from '../core/store';
import { ownerOf } from './owner';

export interface SessionPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  store: Pick<Store, 'encryptionAvailable' | 'loadSessions' | 'saveSessions' | 'clearSessions'>;
  /** The address that requests go to now. */
  service(): string;
}

export type SessionKeeper = ReturnType<typeof createSession>;

/**
 * Who is signed in. The token is handed to requests and to nothing else, and only while they go to the service that
 * issued it: read it and the address in the same turn.
 */
export function createSession({ logger, store, service }: SessionPorts) {
  /** One a service: whoever comes back to an address is still signed in there. */
  let sessions: readonly Session[] = [];
  let persisted = true;

  const current = () => sessions.find((session) => session.service === service());

  function save(): boolean {
    const inForce = current();
    return store.saveSessions(
      inForce,
      sessions.filter((session) => session !== inForce),
    );
  }

  function restore() {
    const stored = store.loadSessions();
    sessions = stored.map((session) => ({ ...session, service: session.service ?? service() }));
    const restored = current();
    // The next run may have another address, or be an older version.
    if (stored.some((session) => session.service === null) || sessions[0] !== restored) save();
    if (restored) logger.info(`restored session for ${redactEmail(restored.email)}`);
  }

  return {
    token: () => current()?.token ?? null,
    email: () => current()?.email ?? null,
    /** Whose words are spoken, copied and kept now; see `ownerOf`. Null while nobody is signed in. */
    owner(): string | null {
      const session = current();
      return session ? ownerOf(session.email, service()) : null;
    },
    /** False: the sign-in will not survive a restart. */
    securelyStored: () => persisted,

    checkKeyring() {
      if (store.encryptionAvailable()) return;
      persisted = false;
      logger.warn('no OS keyring available; the login will not persist');
    },

    restore,

    /** Whoever has signed in meanwhile stays. */
    keyringUnlocked() {
      persisted = sessions.length === 0 || save();
      if (sessions.length === 0) restore();
    },

    /** `issuer` is the address that gave the token. */
    signIn(issuer: string, token: string, email: string | null) {
      sessions = [...sessions.filter((session) => session.service !== issuer), { token, email, service: issuer }];
      persisted = save();
      // The next run must not bring back whoever was signed in before.
      if (!persisted) store.clearSessions();
    },

    /** The service renews an ageing token in its answers. A sign-out or another sign-in meanwhile holds. */
    keepRenewed(renewed: string | undefined, sentToken: string | null | undefined) {
      const session = sessions.find(({ token }) => token === sentToken);
      if (!renewed || !session || renewed === sentToken) return;
      sessions = sessions.map((other) => (other === session ? { ...session, token: renewed } : other));
      persisted = save();
      logger.info('session renewed by the server');
    },

    clear() {
      const left = current();
      sessions = sessions.filter((session) => session !== left);
      if (sessions.length === 0 || !save()) store.clearSessions();
    },
  };
}

/** For log lines: the local part names a person, the domain helps to find a fault. */
export function redactEmail(email: unknown): string {
  const text = String(email ?? '');
  const at = text.indexOf('@');
  return at > 0 ? `***${text.slice(at)}` : '***';
}
