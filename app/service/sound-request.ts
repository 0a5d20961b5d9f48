/*
 * Fetches a whole sound into memory before handing it over. The function that `createFetchSound`
 * returns reads the token, device and base address anew for each call, then sends one request
 * under one deadline. A refusal by status comes back as an answer with `ok` false; a timeout, a
 * broken connection or a web page in place of the sound throws.
 */
import type { Dispatcher } from 'undici';
import { isPage, NETWORK_ERROR, TIMED_OUT } from './answers';
import { headerText, joinUrl } from './api-request';
import { request } from './http-client';

export interface SoundAnswer {
  ok: boolean;
  status: number;
  type: string;
  /**
   * With `ok` false these are the bytes of the refusal, not a sound.
   */
  bytes: Uint8Array;
}

/** The time limit covers the sound too. With `json` it is a POST. Fails without an answer. */
export type FetchSound = (timeoutMs: number, path: string, json?: object) => Promise<SoundAnswer>;

export interface SoundRequestPorts {
  pool: Dispatcher;
  deviceIdentity: { current(): string | undefined };
  session: { token(): string | null };
  settings(): { readonly apiBaseUrl: string };
}

/** For answers that are sound, which the client for all others would read as text. */
export const createFetchSound =
  ({ pool, deviceIdentity, session, settings }: SoundRequestPorts): FetchSound =>
  async (timeoutMs, path, json) => {
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(), timeoutMs);
    const device = deviceIdentity.current();
    try {
      const answer = await request(joinUrl(settings().apiBaseUrl, path), {
        method: json ? 'POST' : 'GET',
        dispatcher: pool,
        signal: deadline.signal,
        headers: {
          Authorization: `Bearer ${session.token()}`,
          'X-Murvo-Platform': 'desktop',
          ...(device && { 'X-Murvo-Device': device }),
          ...(json && { 'Content-Type': 'application/json' }),
        },
        body: json && JSON.stringify(json),
      });
      // Must stay before the `finally`, which stops the timer: the deadline can still abort this
      // read.
      const bytes = new Uint8Array(await answer.body.arrayBuffer());
      const ok = answer.statusCode >= 200 && answer.statusCode <= 299;
      // Only the first 50 bytes are decoded, so a long sound is not turned into text. The error
      // goes through the `catch` below and ends as the `cause`.
      if (ok && isPage(new TextDecoder().decode(bytes.subarray(0, 50))))
        throw new Error('a page in place of the sound');
      return { ok, status: answer.statusCode, type: headerText(answer.headers, 'content-type') ?? '', bytes };
    } catch (cause) {
      throw new Error(deadline.signal.aborted ? TIMED_OUT : NETWORK_ERROR, { cause });
    } finally {
      clearTimeout(timer);
    }
  };
