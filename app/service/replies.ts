import { codeOf } from '../core/errors';
import type { Texts } from '../core/i18n';
import type { FailureReply } from '../shared/account';
import type { Refusal } from '../shared/channels/define';
import { ApiError } from './answers';

/** With one of these the request provably never reached the service. */
const NETWORK_ERROR_CODES = new Set([
  'ENOTFOUND',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
]);

export function looksLikeNoNetwork(failure: unknown): boolean {
  const code = codeOf(failure) ?? codeOf(failure instanceof Error ? failure.cause : undefined);
  return code !== undefined && NETWORK_ERROR_CODES.has(code);
}

/** A failed request as a window shows it. */
export function apiErrorToIpc(failure: unknown, t: Texts['t']): FailureReply {
  if (failure instanceof ApiError) {
    const message = failure.status === 401 ? t('authErrorGeneric') : failure.message;
    return { ok: false, status: failure.status, message };
  }
  if (looksLikeNoNetwork(failure)) return { ok: false, status: 0, message: t('networkError') };
  const message = failure instanceof Error ? failure.message : '';
  return { ok: false, status: 0, message: message || 'unknown error' };
}

export interface AuthedCallPorts {
  session: { token(): string | null };
  settings(): { readonly apiBaseUrl: string };
  /** Signs out, unless another token has taken this one's place. */
  handleUnauthorized(sentToken: string): void;
}

/** `body` is the service's answer, in the service's own form. */
export type AuthedReply<Body, Fallback> = { ok: true; body: Body } | (Refusal & Fallback);

export type AuthedCall = <Body = Record<string, unknown>, Fallback extends object = object>(
  request: (base: string, token: string) => Promise<unknown>,
  fallback: Fallback,
) => Promise<AuthedReply<Body, Fallback>>;

/** Runs a request for the signed-in account. Never fails: a window gets a reply record whatever happens. */
export function createAuthedCall({ session, settings, handleUnauthorized }: AuthedCallPorts): AuthedCall {
  return async <Body, Fallback extends object>(
    request: (base: string, token: string) => Promise<unknown>,
    fallback: Fallback,
  ): Promise<AuthedReply<Body, Fallback>> => {
    const token = session.token();
    if (!token) return { ok: false, status: 401, ...fallback };
    try {
      return { ok: true, body: ((await request(settings().apiBaseUrl, token)) ?? {}) as Body };
    } catch (failure) {
      if (!(failure instanceof ApiError)) return { ok: false, status: 0, message: 'Cannot reach Murvo.', ...fallback };
      if (failure.status !== 401) return { ok: false, status: failure.status, message: failure.message, ...fallback };
      handleUnauthorized(token);
      return { ok: false, status: 401, ...fallback };
    }
  };
}
