import type { EnvironmentReport } from './environment';
import type { PublicSettings } from './settings';

/**
 * "unreachable": the service does not answer. "auth": nobody usable is signed in.
 * "main": signed in, dictation works.
 */
export type AccountState = 'unreachable' | 'auth' | 'main';

/** What the windows may know of the account; nothing in it is secret. */
export interface AccountInfo {
  email?: string | null;
  email_verified?: boolean;
  name: string;
  /** A silent account of this device: its address is made up and never shown. */
  anonymous: boolean;
  preferences: Record<string, unknown>;
  defaultOutputLanguage: string | null;
}

/** All that the main window draws itself from. */
export interface StateSnapshot {
  state: AccountState;
  reachable: boolean;
  email: string | null;
  account: AccountInfo | null;
  settings: PublicSettings;
  version: string;
  environment: EnvironmentReport;
  /** False: the sign-in will not survive a restart. */
  secureStorage: boolean;
  grantRequired: boolean;
  grantGranted: boolean;
  /** Until the next health check. */
  retryInMs: number;
}

export interface FailureReply {
  ok: false;
  /** The service's HTTP status, or 0 when it gave no answer. */
  status: number;
  message: string;
}

export type SignInReply =
  | { ok: true; changed?: boolean }
  | {
      ok: false;
      status?: number;
      message?: string;
      /** The password was changed, though the sign-in after it failed. */
      changed?: boolean;
      /** The person changed their mind: no error to show. */
      cancelled?: boolean;
      /** The address has an account already, and this computer a silent one with dictations of its own. */
      mergeRequired?: boolean;
      email?: string;
      guest?: number;
      existing?: number;
    };
