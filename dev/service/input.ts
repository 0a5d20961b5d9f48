/*
 * Turns the body, form and query of a request into checked values, or throws a Refusal with the
 * status and detail of the answer. jsonBody and formBody take what already lies in the request's
 * context; the field readers then narrow single entries and name the faulty field in a 422.
 * parseForm, formText and queryNumber do not refuse: they give undefined or a default instead.
 */
import type { Context } from 'hono';
import type { Env } from './context';

/** An answer outside 2xx, thrown from anywhere in a handler. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly detail: unknown,
  ) {
    // A detail that is a record or list cannot serve as the error's message, so that gets the
    // status; `detail` keeps the full value.
    super(typeof detail === 'string' ? detail : `refused with ${status}`);
  }
}

/** One wrong field, in the list form that clients join into a sentence. */
export const invalid = (field: string, message: string) =>
  new Refusal(422, [{ loc: ['body', field], msg: message, type: 'value_error' }]);

export type Fields = Record<string, unknown>;

export function isRecord(value: unknown): value is Fields {
  // `typeof` also says 'object' for null and for arrays, hence the two further tests.
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function jsonBody(c: Context<Env>): Fields {
  let value: unknown;
  try {
    value = JSON.parse(c.get('body').toString('utf8'));
  } catch {
    throw new Refusal(422, 'The request holds no JSON.');
  }
  if (!isRecord(value)) throw new Refusal(422, 'The request holds no record.');
  return value;
}

/** The multipart form in these bytes, or none. */
export function parseForm(type: string, body: Buffer): Promise<FormData | undefined> {
  if (!type.startsWith('multipart/form-data')) return Promise.resolve(undefined);
  // Response serves as the multipart parser. Offset and length matter, because a Buffer may be a
  // window into a larger ArrayBuffer.
  const answer = new Response(new Uint8Array(body.buffer, body.byteOffset, body.length), {
    headers: { 'content-type': type },
  });
  // A malformed form becomes undefined, so formBody later refuses it just like an absent one.
  return answer.formData().catch(() => undefined);
}

export function formBody(c: Context<Env>): FormData {
  const form = c.get('form');
  if (!form) throw new Refusal(422, 'The request holds no form.');
  return form;
}

export function textField(fields: Fields, name: string, limit = Number.POSITIVE_INFINITY): string {
  const value = fields[name];
  if (typeof value !== 'string') throw invalid(name, 'must be a text');
  // Counts UTF-16 units, so an emoji such as 😀 takes two. A text of exactly `limit` passes.
  if (value.length > limit) throw invalid(name, `must have at most ${limit} characters`);
  return value;
}

export function formText(form: FormData, name: string): string | undefined {
  const value = form.get(name);
  // A file under this name counts as no text.
  return typeof value === 'string' ? value : undefined;
}

export async function formFile(form: FormData, name: string): Promise<{ bytes: Buffer; name: string; type: string }> {
  const value = form.get(name);
  if (value === null || typeof value === 'string') throw invalid(name, 'must be a file');
  return { bytes: Buffer.from(await value.arrayBuffer()), name: value.name, type: value.type };
}

export function textList(fields: Fields, name: string, most = Number.POSITIVE_INFINITY): string[] {
  const value = fields[name];
  if (!Array.isArray(value)) throw invalid(name, 'must be a list');
  if (value.length > most) throw invalid(name, `must have at most ${most} entries: that is the limit`);
  return value.map((item: unknown) => {
    if (typeof item !== 'string') throw invalid(name, 'must hold texts only');
    return item;
  });
}

export const optionalText = (fields: Fields, name: string): string | undefined =>
  fields[name] === undefined || fields[name] === null ? undefined : textField(fields, name);

/** A whole number of a query, kept within its bounds. */
export function queryNumber(text: string | undefined, otherwise: number, least: number, most: number): number {
  // An absent or empty text takes the default, but '0' is a non-empty string and stays 0. '7.9'
  // becomes 7.
  const value = Math.trunc(Number(text || otherwise));
  // With bounds 0 and 25, '99' gives 25; 'abc' gives the default, which is not clamped.
  return Number.isFinite(value) ? Math.min(most, Math.max(least, value)) : otherwise;
}

/**
 * Fractions such as 2.5 pass too; NaN does not.
 */
export const isScale = (value: unknown): value is number => typeof value === 'number' && value >= 1 && value <= 5;
