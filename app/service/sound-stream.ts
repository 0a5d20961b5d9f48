/*
 * Posts a form and passes the sound on chunk by chunk as it arrives. The status is judged first,
 * then the headers become a `SoundHead`, and only then does `heard` get bytes, each time with that
 * same head. The promise gives the head once the last chunk is through. A refusal by the service
 * throws an `ApiError`, other failures a timeout or network error.
 */
import type { Dispatcher, FormData } from 'undici';
import { ApiError, isPage, isServiceRefusal, NETWORK_ERROR, parseJson, TIMED_OUT } from './answers';
import { headerText, joinUrl } from './api-request';
import { request } from './http-client';

/** What the service tells of a sound before it comes. */
export interface SoundHead {
  type: string;
  rate: number;
  speed: number;
  voice: string;
}

export interface SoundWish {
  form: FormData;
  /** For the whole sound. */
  timeoutMs: number;
  /**
   * Called in the order of arrival and not awaited. Chunks already handed over stay so when the
   * stream fails later.
   */
  heard(bytes: Buffer, head: SoundHead): void;
}

/** Hands a sound on while it is still being made. Fails like `ApiRequest`. */
export type SoundStream = (base: string, token: string, path: string, wish: SoundWish) => Promise<SoundHead>;

export interface SoundStreamPorts {
  pool: Dispatcher;
  deviceIdentity: { current(): string | undefined };
}

/**
 * Used when the header is missing, zero or no number.
 */
const USUAL_RATE = 22_050;

export const createSoundStream =
  ({ pool, deviceIdentity }: SoundStreamPorts): SoundStream =>
  async (base, token, path, { form, timeoutMs, heard }) => {
    const deadline = new AbortController();
    const timer = setTimeout(() => deadline.abort(), timeoutMs);
    const device = deviceIdentity.current();
    try {
      const { statusCode, headers, body } = await request(joinUrl(base, path), {
        method: 'POST',
        dispatcher: pool,
        signal: deadline.signal,
        headers: {
          Authorization: `Bearer ${token}`,
          'X-Murvo-Platform': 'desktop',
          ...(device && { 'X-Murvo-Device': device }),
        },
        body: form,
      });
      if (statusCode < 200 || statusCode > 299) throw refusalOf(statusCode, await body.text());
      const told = (name: string) => headerText(headers, name) ?? '';
      // A missing header reads as an empty string, which `Number` turns into 0, so `||` picks the
      // default: no `x-murvo-speed` gives 1. The type is in lower case for the `html` test below.
      const head = {
        type: told('content-type').toLowerCase(),
        rate: Number(told('x-murvo-rate')) || USUAL_RATE,
        speed: Number(told('x-murvo-speed')) || 1,
        voice: told('x-murvo-voice'),
      };
      if (head.type.includes('html')) throw new Error('a page in place of the sound');
      for await (const bytes of body) heard(bytes, head);
      return head;
    } catch (cause) {
      // Passed on as it is, since the caller needs its status; wrapped, it would look like a lost
      // connection.
      if (cause instanceof ApiError) throw cause;
      throw new Error(deadline.signal.aborted ? TIMED_OUT : NETWORK_ERROR, { cause });
    } finally {
      clearTimeout(timer);
    }
  };

function refusalOf(status: number, text: string): Error {
  // A page with a 401 is a plain error, so the `catch` makes a network error of it and the caller
  // sees no 401.
  if (status === 401 && isPage(text)) return new Error('a page in place of the answer');
  return new ApiError(status, `HTTP ${status}`, parseJson(text), isServiceRefusal(text));
}
