import type { Context } from 'hono';
import type { Env } from './context';

/** An answer outside 2xx, thrown from anywhere in a handler. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly detail: unknown,
  ) {
    super(typeof detail === 'string' ? detail : `refused with ${status}`);
  }
}

/** One wrong field, in the list form that clients join into a sentence. */
export const invalid = (field: string, message: string) =>
  new Refusal(422, [{ loc: ['body', field], msg: message, type: 'value_error' }]);

export type Fields = Record<string, unknown>;

export function isRecord(value: unknown): value is Fields {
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

export async function formBody(c: Context<Env>): Promise<FormData> {
  const body = new Response(new Uint8Array(c.get('body')), {
    headers: { 'content-type': c.req.header('content-type') ?? '' },
  });
  return body.formData().catch(() => {
    throw new Refusal(422, 'The request holds no form.');
  });
}

export function textField(fields: Fields, name: string, limit = Number.POSITIVE_INFINITY): string {
  const value = fields[name];
  if (typeof value !== 'string') throw invalid(name, 'must be a text');
  if (value.length > limit) throw invalid(name, `must have at most ${limit} characters`);
  return value;
}

export function formText(form: FormData, name: string): string | undefined {
  const value = form.get(name);
  return typeof value === 'string' ? value : undefined;
}

export async function formFile(form: FormData, name: string): Promise<{ bytes: Buffer; name: string; type: string }> {
  const value = form.get(name);
  if (value === null || typeof value === 'string') throw invalid(name, 'must be a file');
  return { bytes: Buffer.from(await value.arrayBuffer()), name: value.name, type: value.type };
}
