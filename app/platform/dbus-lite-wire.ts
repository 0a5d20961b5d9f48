// The bytes of the D-Bus protocol: signatures, values and whole messages. No socket here.

export type Value =
  | undefined
  | null
  | number
  | bigint
  | boolean
  | string
  | Uint8Array
  | Variant
  | readonly Value[]
  | { readonly [name: string]: Value };

/**
 * The signature must name exactly one complete type. Writing and reading both check this through
 * variantType.
 */
export interface Variant {
  readonly sig: string;
  readonly value: Value;
}

export const TYPE = { CALL: 1, RETURN: 2, ERROR: 3, SIGNAL: 4 } as const;
/**
 * Flags are bits and can be combined, so test them with & and not by equality.
 */
export const NO_REPLY = 1;
export const NO_AUTO_START = 2;

/**
 * The optional fields are set only when the header carried them with the expected kind of value.
 * Without a signature the body stays empty.
 */
export interface Message {
  type: number;
  flags: number;
  serial: number;
  path?: string;
  iface?: string;
  member?: string;
  errorName?: string;
  replySerial?: number;
  destination?: string;
  sender?: string;
  signature?: string;
  body: readonly Value[];
}

/** What a sender fills in; the connection adds the serial. */
export type Outgoing = Partial<Omit<Message, 'sender'>>;

/**
 * One type as a tree. Basic codes have no inner types, "a" has one, "{" has two and "(" at least
 * one: "a(ib)" is an "a" holding a "(" that holds "i" and "b".
 */
interface TypeNode {
  readonly code: string;
  readonly inner: readonly TypeNode[];
}

/**
 * A variant counts as basic because its inner type travels with the value, not in the outer
 * signature.
 */
const BASIC = 'ybnqiuxtdsogvh';
/**
 * An array is aligned for its 4-byte length, while its elements follow their own alignment. For
 * number codes this is also the size, which put relies on.
 */
const ALIGN: Readonly<Record<string, number>> = {
  ...{ y: 1, g: 1, v: 1, n: 2, q: 2, b: 4, i: 4, u: 4, h: 4, s: 4, o: 4, a: 4 },
  ...{ x: 8, t: 8, d: 8, '(': 8, '{': 8 },
};
const MAX_MESSAGE = 64 * 1024 * 1024;
/**
 * Bounds the recursion of get, since the nesting of variants is decided by the message.
 */
const MAX_DEPTH = 40;
/**
 * Signatures also arrive inside received variants, so the cache needs a bound. Once it is full,
 * further signatures are simply parsed again each time.
 */
const MAX_CACHED_SIGNATURES = 400;
/**
 * The length of a signature is written in one byte.
 */
const MAX_SIGNATURE = 255;
const FIXED_HEADER = 16;
/**
 * The word at 12 is the length of the field array. It is part of the fixed header, and the array
 * reader starts here as well.
 */
const FIELDS_AT = 12;

const alignmentOf = (type: TypeNode) => ALIGN[type.code] ?? 1;
/**
 * The outer remainder turns a full step into zero: at 125 with alignment 8 the gap is 3, at 128 it
 * is 0 and not 8.
 */
const padding = (at: number, alignment: number) => (alignment - (at % alignment)) % alignment;

// Signatures

const parsed = new Map<string, readonly TypeNode[]>();

/** The complete types of a signature. */
export function types(signature: string): readonly TypeNode[] {
  // The list is shared by all callers with the same signature, so it must not be changed.
  const known = parsed.get(signature);
  if (known) return known;
  const list = parseSignature(signature);
  if (parsed.size < MAX_CACHED_SIGNATURES) parsed.set(signature, list);
  return list;
}

/**
 * Recursive descent over one shared position: one() reads a complete type and until() the members
 * up to a closing sign, each calling the other.
 */
function parseSignature(signature: string): TypeNode[] {
  let at = 0;
  const bad = () => new Error(`bad signature ${signature}`);

  function until(end: string): TypeNode[] {
    const list: TypeNode[] = [];
    // A missing end needs no check here: past the last letter one() gets undefined and throws. A
    // closing sign of the wrong kind fails there too.
    while (signature[at] !== end) list.push(one());
    at += 1;
    return list;
  }

  function one(): TypeNode {
    const code = signature[at];
    at += 1;
    if (code === undefined) throw bad();
    if (BASIC.includes(code)) return { code, inner: [] };
    if (code === 'a') return { code, inner: [one()] };
    const inner = code === '(' ? until(')') : code === '{' ? until('}') : [];
    // An empty structure takes no bytes, so an array of them would never end.
    if (inner.length === 0 || (code === '{' && inner.length !== 2)) throw bad();
    return { code, inner };
  }

  const list: TypeNode[] = [];
  while (at < signature.length) list.push(one());
  return list;
}

function variantType(signature: string, problem: string): TypeNode {
  const [type, ...more] = types(signature);
  if (!type || more.length > 0) throw new Error(problem + signature);
  return type;
}

// Writing

interface Output {
  /**
   * The buffer is the capacity and length the part in use. Offsets into it stay valid when it
   * grows, but a kept reference to the buffer does not.
   */
  bytes: Buffer;
  length: number;
}

/**
 * Reserves bytes at the end and returns where they start. It may replace out.bytes, so fetch the
 * buffer again after calling this.
 */
function room(out: Output, count: number): number {
  const at = out.length;
  out.length += count;
  if (out.length > out.bytes.length) {
    // The new memory is zero-filled. Gaps and the zero after a text are merely reserved and rely
    // on that.
    const larger = Buffer.alloc(Math.max(out.length, out.bytes.length * 2));
    out.bytes.copy(larger, 0, 0, at);
    out.bytes = larger;
  }
  return at;
}

const align = (out: Output, alignment: number) => room(out, padding(out.length, alignment));

/**
 * BigInt throws for a fraction, so 0.5 is refused and not rounded.
 */
function wholeNumber(value: Value): bigint {
  if (value === undefined || value === null) return 0n;
  if (typeof value === 'number' || typeof value === 'bigint') return BigInt(value);
  throw new Error(`not a number: ${typeof value}`);
}

/**
 * A bigint beyond 2^53 may be rounded here, so the 64-bit codes go through wholeNumber instead.
 */
function plainNumber(value: Value): number {
  if (value === undefined || value === null) return 0;
  if (typeof value === 'number') return value;
  if (typeof value === 'bigint') return Number(value);
  throw new Error(`not a number: ${typeof value}`);
}

function plainText(value: Value): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'string') return value;
  throw new Error(`not a text: ${typeof value}`);
}

/**
 * The length counts UTF-8 bytes without the ending zero: "é" with a 4-byte length stores 2 and
 * takes 4 + 2 + 1 = 7 bytes.
 */
function putText(out: Output, text: string, lengthBytes: 1 | 4): void {
  const bytes = Buffer.from(text);
  const at = room(out, lengthBytes + bytes.length + 1);
  if (lengthBytes === 1) out.bytes.writeUInt8(bytes.length, at);
  else out.bytes.writeUInt32LE(bytes.length, at);
  bytes.copy(out.bytes, at + lengthBytes);
}

function putSignature(out: Output, signature: string): void {
  if (signature.length > MAX_SIGNATURE) throw new Error('the signature is too long');
  putText(out, signature, 1);
}

/**
 * Tests only for a text under "sig". A missing value passes and is then written like any other
 * missing value of its type.
 */
function isVariant(value: Value): value is Variant {
  return typeof value === 'object' && value !== null && 'sig' in value && typeof value.sig === 'string';
}

/**
 * The length is known only after the elements, so its place is reserved first and filled in last.
 * It is kept as an offset because the buffer may be replaced in between.
 */
function putArray(out: Output, element: TypeNode, value: Value): void {
  const lengthAt = room(out, 4);
  align(out, alignmentOf(element));
  // Taken after the gap, because the length does not count it. The gap is written for an empty
  // array too.
  const start = out.length;
  if (element.code === 'y' && value instanceof Uint8Array) {
    const at = room(out, value.length);
    out.bytes.set(value, at);
  } else {
    for (const item of elements(element, value)) put(out, element, item);
  }
  out.bytes.writeUInt32LE(out.length - start, lengthAt);
}

/**
 * A record becomes [name, value] pairs, which putFields then writes as two-field entries. Missing
 * values give an empty array.
 */
function elements(element: TypeNode, value: Value): readonly Value[] {
  if (value === undefined || value === null) return [];
  if (isList(value)) return value;
  if (element.code === '{' && typeof value === 'object') return Object.entries(value);
  throw new Error(`not a list: ${typeof value}`);
}

/** Array.isArray does not narrow readonly arrays. */
export const isList = (value: Value): value is readonly Value[] => Array.isArray(value);

/**
 * Writers for the codes of fixed size. Those for y, q, i, u, h, x and t wrap what does not fit,
 * while n throws when out of range.
 */
const NUMBERS: Readonly<Record<string, (bytes: Buffer, at: number, value: Value) => void>> = {
  y: (bytes, at, value) => bytes.writeUInt8(plainNumber(value) & 0xff, at),
  b: (bytes, at, value) => bytes.writeUInt32LE(value ? 1 : 0, at),
  n: (bytes, at, value) => bytes.writeInt16LE(plainNumber(value), at),
  q: (bytes, at, value) => bytes.writeUInt16LE(plainNumber(value) & 0xffff, at),
  i: putWord,
  u: putWord,
  h: putWord,
  x: putLong,
  t: putLong,
  d: (bytes, at, value) => bytes.writeDoubleLE(plainNumber(value), at),
};

function putWord(bytes: Buffer, at: number, value: Value): void {
  // The shift maps -1 to 4294967295, which has the same four bytes, so signed and unsigned words
  // share this writer.
  bytes.writeUInt32LE(plainNumber(value) >>> 0, at);
}

function putLong(bytes: Buffer, at: number, value: Value): void {
  // Wraps negatives in the same way: -2n becomes 2^64 - 2, the bytes fe ff ff ff ff ff ff ff.
  bytes.writeBigUInt64LE(BigInt.asUintN(64, wholeNumber(value)), at);
}

/**
 * Writes one value after its gap and calls itself through putArray, putFields and variants.
 * Offsets count from the start of the output, so that start must itself fall on a multiple of 8 in
 * the message.
 */
function put(out: Output, type: TypeNode, value: Value): void {
  align(out, alignmentOf(type));
  const writeNumber = NUMBERS[type.code];
  if (writeNumber) {
    // A number is as long as its alignment. Room first: it may replace the buffer.
    const at = room(out, alignmentOf(type));
    writeNumber(out.bytes, at, value);
    return;
  }
  switch (type.code) {
    case 's':
    case 'o':
      // The bus drops a connection that sends a zero character, and copied texts may end in one.
      putText(out, plainText(value).replaceAll('\0', ''), 4);
      return;
    case 'g':
      putSignature(out, plainText(value));
      return;
    case 'v': {
      if (!isVariant(value)) throw new Error('a variant is { sig, value }');
      const inner = variantType(value.sig, 'a variant holds one value, not ');
      // The inner value is aligned after the signature: for "n" the bytes 01 6e 00 end at 3, so
      // one zero byte precedes the number.
      putSignature(out, value.sig);
      put(out, inner, value.value);
      return;
    }
    case 'a':
      if (type.inner[0]) putArray(out, type.inner[0], value);
      return;
    default:
      putFields(out, type.inner, value);
  }
}

/**
 * Missing items arrive as undefined, which gives zero, empty text or an empty array but throws for
 * a variant or structure. Items beyond the signature are not looked at.
 */
function putFields(out: Output, fields: readonly TypeNode[], value: Value): void {
  if (!isList(value)) throw new Error('a structure is a list of its fields');
  fields.forEach((field, index) => {
    put(out, field, value[index]);
  });
}

export function marshal(signature: string, values: readonly Value[]): Buffer {
  const out: Output = { bytes: Buffer.alloc(512), length: 0 };
  putFields(out, types(signature), values);
  // This is a view of the working buffer, cut to the part in use.
  return out.bytes.subarray(0, out.length);
}

// Reading

interface Input {
  readonly bytes: Buffer;
  readonly little: boolean;
  at: number;
}

/**
 * Reads go through here, so this one check covers lengths claimed by the message. The position
 * moves only when the bytes are there.
 */
function take(input: Input, count: number): number {
  const at = input.at;
  if (at + count > input.bytes.length) throw new Error('the message ends inside a value');
  input.at = at + count;
  return at;
}

/**
 * Gives the unsigned value. The signed codes restore the sign in get.
 */
function takeNumber(input: Input, size: 1 | 2 | 4): number {
  const at = take(input, size);
  return input.little ? input.bytes.readUIntLE(at, size) : input.bytes.readUIntBE(at, size);
}

function takeText(input: Input, lengthBytes: 1 | 4): string {
  const length = takeNumber(input, lengthBytes);
  // Steps over the ending zero as well, but leaves it out of the text.
  const at = take(input, length + 1);
  return input.bytes.toString('utf8', at, at + length);
}

function takeArray(input: Input, element: TypeNode, depth: number): Value {
  const length = takeNumber(input, 4);
  // The gap is consumed even when the length is zero, just as putArray writes it.
  take(input, padding(input.at, alignmentOf(element)));
  if (element.code === 'y') {
    const at = take(input, length);
    // Copies the bytes, so the result does not share memory with the receive buffer.
    return Buffer.from(input.bytes.subarray(at, at + length));
  }
  const end = input.at + length;
  const list: Value[] = [];
  // The loop ends because each element takes at least one byte, parseSignature having refused
  // empty structures. A claimed end beyond the data fails in take.
  while (input.at < end) list.push(get(input, element, depth + 1));
  return list;
}

/**
 * The mirror of put. Depth grows by one for each array element, structure field and variant
 * content.
 */
function get(input: Input, type: TypeNode, depth: number): Value {
  if (depth > MAX_DEPTH) throw new Error('the value is nested too deep');
  take(input, padding(input.at, alignmentOf(type)));
  const { bytes, little } = input;
  switch (type.code) {
    case 'y':
      return takeNumber(input, 1);
    case 'b':
      return takeNumber(input, 4) !== 0;
    case 'n':
      // Moves bit 15 into the sign position and back: 0xfffe becomes -2. For "i" below, | 0 does
      // the same for 32 bits.
      return (takeNumber(input, 2) << 16) >> 16;
    case 'q':
      return takeNumber(input, 2);
    case 'i':
      return takeNumber(input, 4) | 0;
    case 'u':
    case 'h':
      return takeNumber(input, 4);
    // 64-bit values come back as bigint, since a number is exact only up to 2^53.
    case 'x': {
      const at = take(input, 8);
      return little ? bytes.readBigInt64LE(at) : bytes.readBigInt64BE(at);
    }
    case 't': {
      const at = take(input, 8);
      return little ? bytes.readBigUInt64LE(at) : bytes.readBigUInt64BE(at);
    }
    case 'd': {
      const at = take(input, 8);
      return little ? bytes.readDoubleLE(at) : bytes.readDoubleBE(at);
    }
    case 's':
    case 'o':
      return takeText(input, 4);
    case 'g':
      return takeText(input, 1);
    case 'v': {
      const sig = takeText(input, 1);
      const inner = variantType(sig, 'a variant with the signature ');
      return { sig, value: get(input, inner, depth + 1) };
    }
    case 'a':
      return type.inner[0] ? takeArray(input, type.inner[0], depth) : [];
    default:
      // Structures and dictionary entries both become plain lists, so a{sv} is read as a list of
      // pairs and not as a record.
      return type.inner.map((field) => get(input, field, depth + 1));
  }
}

/**
 * Gaps are counted from the start of these bytes, so they must begin at a multiple of 8 within the
 * message. Bytes after the last value are ignored.
 */
export function unmarshal(signature: string, bytes: Buffer, little = true): Value[] {
  const input: Input = { bytes, little, at: 0 };
  return types(signature).map((type) => get(input, type, 0));
}

// Messages

type Field = 'path' | 'iface' | 'member' | 'errorName' | 'replySerial' | 'destination' | 'sender' | 'signature';
/**
 * Serves both directions: build takes code and signature from it, readFields finds the name by
 * code.
 */
const FIELDS: readonly { code: number; name: Field; sig: string }[] = [
  { code: 1, name: 'path', sig: 'o' },
  { code: 2, name: 'iface', sig: 's' },
  { code: 3, name: 'member', sig: 's' },
  { code: 4, name: 'errorName', sig: 's' },
  { code: 5, name: 'replySerial', sig: 'u' },
  { code: 6, name: 'destination', sig: 's' },
  { code: 7, name: 'sender', sig: 's' },
  { code: 8, name: 'signature', sig: 'g' },
];

/**
 * The body is written first because the header states its length.
 */
export function build(message: Outgoing & { type: number; serial: number }): Buffer {
  const body = marshal(message.signature ?? '', message.body ?? []);
  const fields: Value[] = [];
  for (const { code, name, sig } of FIELDS) {
    // The bus fills in the sender itself.
    const value = name === 'sender' ? undefined : message[name];
    // Empty texts are left out like missing ones, so a message without a body carries no signature
    // field.
    if (value !== undefined && value !== '') fields.push([code, { sig, value }]);
  }
  // 0x6c is the mark by which frameOf recognises little-endian, the order the writers above use.
  const start = [0x6c, message.type, message.flags ?? 0, 1, body.length, message.serial, fields];
  const header = marshal('yyyyuua(yv)', start);
  // marshal aligned the body as if it began at 0, which holds only if it starts at a multiple of
  // 8. The gap is there even when the body is empty.
  return Buffer.concat([header, Buffer.alloc(padding(header.length, 8)), body]);
}

/**
 * The header ends before its gap and the body starts after it. The length covers the whole message
 * from its first byte.
 */
interface Frame {
  little: boolean;
  headerEnd: number;
  bodyAt: number;
  length: number;
}

/**
 * Needs just the first 16 bytes, so foreign data and oversized messages are refused before the
 * rest is collected.
 */
function frameOf(bytes: Buffer): Frame | undefined {
  if (bytes.length < FIXED_HEADER) return undefined;
  const little = bytes[0] === 0x6c;
  if (!little && bytes[0] !== 0x42) throw new Error('not a D-Bus message');
  const word = (at: number) => (little ? bytes.readUInt32LE(at) : bytes.readUInt32BE(at));
  const headerEnd = FIXED_HEADER + word(FIELDS_AT);
  const bodyAt = headerEnd + padding(headerEnd, 8);
  const length = bodyAt + word(4);
  if (length > MAX_MESSAGE) throw new Error(`a message of ${length} bytes`);
  return { little, headerEnd, bodyAt, length };
}

/** How many bytes the first message takes, or the fixed header's size while that is not there yet. */
export const bytesNeeded = (bytes: Buffer): number => frameOf(bytes)?.length ?? FIXED_HEADER;

/** The first whole message of the bytes, or nothing while it has not all arrived. */
export function parse(bytes: Buffer): { used: number; message: Message } | undefined {
  const frame = frameOf(bytes);
  if (!frame || bytes.length < frame.length) return undefined;
  const { little, headerEnd, bodyAt, length } = frame;
  const message: Message = {
    type: bytes.readUInt8(1),
    flags: bytes.readUInt8(2),
    serial: little ? bytes.readUInt32LE(8) : bytes.readUInt32BE(8),
    body: [],
  };
  // Cut at the header's end so that no field can read into the body. The slice still starts at
  // byte 0, which keeps the gaps right.
  readFields(message, { bytes: bytes.subarray(0, headerEnd), little, at: FIELDS_AT });
  if (message.signature) message.body = unmarshal(message.signature, bytes.subarray(bodyAt, length), little);
  return { used: length, message };
}

/**
 * Unknown field codes and values of an unexpected kind are skipped without an error.
 */
function readFields(message: Message, input: Input): void {
  const [type] = types('a(yv)');
  const fields = type ? get(input, type, 0) : [];
  if (!isList(fields)) return;
  for (const field of fields) {
    if (!isList(field) || !isVariant(field[1])) continue;
    const [code, { value }] = [field[0], field[1]];
    const name = FIELDS.find((known) => known.code === code)?.name;
    if (name === 'replySerial') {
      if (typeof value === 'number') message.replySerial = value;
    } else if (name && typeof value === 'string') {
      message[name] = value;
    }
  }
}
