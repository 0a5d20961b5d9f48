/**
 * How a payload crosses from a page to the program: the bytes are taken out of it, the rest goes as JSON, and the places
 * say where each run of bytes belongs.
 */
export type Place = [path: (string | number)[], length: number];

export interface Packed {
  value: unknown;
  places: Place[];
  bytes: Uint8Array[];
}

const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** Own members only: what a page sends must not reach the prototypes. */
const has = (value: unknown, key: string | number): value is Record<string, unknown> =>
  isObject(value) && Object.hasOwn(value, key);

function bytesOf(value: unknown): Uint8Array | null {
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return null;
}

export function pack(payload: unknown): Packed {
  const places: Place[] = [];
  const bytes: Uint8Array[] = [];

  function strip(value: unknown, path: (string | number)[]): unknown {
    if (!isObject(value)) return value;
    const found = bytesOf(value);
    if (found) {
      places.push([path, found.byteLength]);
      bytes.push(found);
      return null;
    }
    if (Array.isArray(value)) return value.map((item, index) => strip(item, [...path, index]));
    // Dates and the like know their own JSON.
    if (typeof value.toJSON === 'function') return value;
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, strip(item, [...path, key])]));
  }

  return { value: strip(payload, []), places, bytes };
}

/** Each run gets memory of its own: a view into the shared block would start at an odd offset and keep all of it alive. */
export function unpack(value: unknown, places: readonly Place[], bytes: Uint8Array): unknown {
  const root = { value };
  let from = 0;
  for (const [path, length] of places) {
    if (length > bytes.length - from) break;
    const run = new Uint8Array(length);
    run.set(bytes.subarray(from, from + length));
    from += length;
    let holder: unknown = root;
    const keys = ['value', ...path];
    for (const key of keys.slice(0, -1)) holder = has(holder, key) ? holder[key] : undefined;
    const last = keys.at(-1) ?? '';
    if (has(holder, last)) holder[last] = run;
  }
  return root.value;
}
