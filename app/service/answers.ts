import { isRecord } from '../core/records';

/** The service answered, and refused. A failure without an answer is a plain `Error` instead. */
export class ApiError extends Error {
  override readonly name = 'ApiError';

  constructor(
    readonly status: number,
    message: string,
    /** The parsed answer; null when it was empty. */
    readonly body: unknown = null,
    /** False: somebody on the way answered in its place, as a proxy does. */
    readonly fromService = true,
  ) {
    super(message);
  }
}

/** It came too slowly, or too soon after others: it was not taken, and may come again. */
export const isPutOff = (failure: unknown) => failure instanceof ApiError && [408, 429].includes(failure.status);

/** The service's own last word. Its own faults are none, and a proxy's answer is not its own. */
export const isRefusal = (failure: unknown): failure is ApiError =>
  failure instanceof ApiError && failure.fromService && failure.status < 500 && !isPutOff(failure);

/** 0 without an answer. */
export const statusOf = (failure: unknown): number => (failure instanceof ApiError ? failure.status : 0);

/** Only this one proves that a request never got through, so only such a request may be sent again. */
export const NETWORK_ERROR = 'network error';
export const TIMED_OUT = 'request timed out';

/** An answer that is no JSON: cut on its way, or not the service's own. Its text stands where an explanation would. */
export class BareText {
  constructor(readonly detail: string) {}
}

export function parseJson(text: string): unknown {
  if (text === '') return null;
  try {
    return JSON.parse(text);
  } catch {
    return new BareText(text);
  }
}

/** The sign-in page of a network or a proxy, say: the service itself sends none. */
export const isPage = (text: string): boolean => /^\s*</.test(text);

/** Every refusal of the service's own says why in JSON. */
export function isServiceRefusal(text: string): boolean {
  try {
    const body: unknown = JSON.parse(text);
    return isRecord(body) && 'detail' in body;
  } catch {
    return false;
  }
}

/** The service explains itself in a text, in a list of wrong fields, or in a record with a message. */
export function messageFromBody(body: unknown, fallback: string): string {
  const detail = isRecord(body) ? body.detail : undefined;
  if (typeof detail === 'string') return detail;
  if (Array.isArray(detail) && detail.length > 0) return detail.map(wrongField).join('; ');
  if (isRecord(detail) && typeof detail.message === 'string' && detail.message) return detail.message;
  return fallback;
}

function wrongField(item: unknown): string {
  if (!isRecord(item)) return 'invalid value';
  const message = typeof item.msg === 'string' && item.msg ? item.msg : 'invalid value';
  const field: unknown = Array.isArray(item.loc) ? item.loc.at(-1) : undefined;
  return field ? `${field}: ${message}` : message;
}
