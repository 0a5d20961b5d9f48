import type { Logger } from '../core/logger';
import type { Store } from '../core/store';

export interface SessionPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  store: Pick<Store, 'encryptionAvailable' | 'loadSession' | 'saveSession' | 'clearSession'>;
}

export type SessionKeeper = ReturnType<typeof createSession>;

/** Who is signed in. The token is handed to requests and to nothing else. */
export function createSession({ logger, store }: SessionPorts) {
  let token: string | null = null;
  let email: string | null = null;
  let persisted = true;

  function restore() {
    const stored = store.loadSession();
    if (!stored?.token) return;
    ({ token, email } = stored);
    logger.info(`restored session for ${redactEmail(email)}`);
  }

  return {
    token: () => token,
    email: () => email,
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
      persisted = token ? store.saveSession(token, email) : true;
      if (!token) restore();
    },

    signIn(newToken: string, newEmail: string | null) {
      token = newToken;
      email = newEmail;
      persisted = store.saveSession(newToken, newEmail);
      // The next run must not bring back whoever was signed in before.
      if (!persisted) store.clearSession();
    },

    /** The service renews an ageing token in its answers. A sign-out or another sign-in meanwhile holds. */
    keepRenewed(renewed: string | undefined, sentToken: string | null | undefined) {
      if (!renewed || !sentToken || renewed === sentToken || sentToken !== token) return;
      token = renewed;
      persisted = store.saveSession(renewed, email);
      logger.info('session renewed by the server');
    },

    clear() {
      token = null;
      email = null;
      store.clearSession();
    },
  };
}

/** For log lines: the local part names a person, the domain helps to find a fault. */
export function redactEmail(email: unknown): string {
  const text = String(email ?? '');
  const at = text.indexOf('@');
  return at > 0 ? `***${text.slice(at)}` : '***';
}
