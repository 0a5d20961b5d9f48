/*
 * Turns the outcome of service calls into plain records that a window can show. `apiErrorToIpc`
 * takes a failure already caught and chooses a message for it, while `createAuthedCall` wraps a
 * request so that it yields either the body or a refusal with fallback fields. Both keep the HTTP
 * status of an `ApiError` and give status 0 to other errors.
 */
import { codeOf } from '../core/errors';
import type { Texts } from '../core/i18n';
import type { FailureReply } from '../shared/account';
import type { Refusal } from '../shared/channels/define';
import { type AccountCallPorts, type AccountWork, createAccountCall } from './account-call';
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
  // The failure's own code goes first. The cause is asked because the sound requests throw a
  // general error and keep the socket error, such as `ECONNREFUSED`, in `cause`.
  const code = codeOf(failure) ?? codeOf(failure instanceof Error ? failure.cause : undefined);
  return code !== undefined && NETWORK_ERROR_CODES.has(code);
}

/** A failed request as a window shows it. */
export function apiErrorToIpc(failure: unknown, t: Texts['t']): FailureReply {
  if (failure instanceof ApiError) {
    // For a 401 the person reads a translated text, not the service's words.
    const message = failure.status === 401 ? t('authErrorGeneric') : failure.message;
    return { ok: false, status: failure.status, message };
  }
  if (looksLikeNoNetwork(failure)) return { ok: false, status: 0, message: t('networkError') };
  const message = failure instanceof Error ? failure.message : '';
  return { ok: false, status: 0, message: message || 'unknown error' };
}

/** `body` is the service's answer, in the service's own form. */
export type AuthedReply<Body, Fallback> = { ok: true; body: Body } | (Refusal & Fallback);

export type AuthedCall = <Body = Record<string, unknown>, Fallback extends object = object>(
  request: AccountWork<unknown>,
  fallback: Fallback,
) => Promise<AuthedReply<Body, Fallback>>;

/** For what a window shows as it came. A failure has the fields of `fallback`. */
export function createAuthedCall(ports: AccountCallPorts): AuthedCall {
  const accountCall = createAccountCall(ports);
  // An empty answer becomes `{}`, so `body` can be read on success. The fallback is spread last:
  // with `{ roles: [] }` a 422 gives its status and message plus an empty `roles`.
  return <Body, Fallback extends object>(request: AccountWork<unknown>, fallback: Fallback) =>
    accountCall(
      async (...asked) => ({ ok: true as const, body: ((await request(...asked)) ?? {}) as Body }),
      (failure): Refusal & Fallback => ({ ...refusalOf(failure), ...fallback }),
    );
}

function refusalOf(failure: unknown): Refusal {
  // Null stands for nobody usable being signed in, so there is no message to pass on.
  if (failure === null) return { ok: false, status: 401 };
  if (failure instanceof ApiError) return { ok: false, status: failure.status, message: failure.message };
  return { ok: false, status: 0, message: 'Cannot reach Murvo.' };
}
