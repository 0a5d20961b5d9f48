/*
 * Checks the wire format from both sides. Hex strings fix the exact bytes that marshal and build
 * write, round trips through unmarshal show that reading mirrors writing, and hand-made bytes go
 * to unmarshal and parse to test limits. The writer is little-endian, so the big-endian reading
 * path needs bytes written out by hand.
 */
import { describe, expect, it } from 'vitest';
import { build, marshal, parse, TYPE, types, unmarshal, type Value } from './dbus-lite-wire';

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const nested = (levels: number): Value =>
  levels === 0 ? { sig: 'y', value: 1 } : { sig: 'v', value: nested(levels - 1) };

describe('values', () => {
  // Small unsigned numbers wrap: 300 & 0xff is 0x2c, and 70000 & 0xffff is 0x1170, low byte first.
  // In "yu" three zero bytes bring the word to offset 4. In the last row the missing text and
  // number are written as empty and zero, but the missing structure throws.
  it.each<[string, Value[], string]>([
    ['y', [300], '2c'],
    ['q', [70000], '7011'],
    ['yu', [1, -1], '01000000ffffffff'],
    ['b', [true], '01000000'],
    ['x', [-2n], 'feffffffffffffff'],
    ['s', ['é\0'], '02000000c3a900'],
    ['g', ['ai'], '02616900'],
    ['v', [{ sig: 'n', value: -2 }], '016e0000feff'],
    // The gap before an 8-byte element is there even when no element follows.
    ['at', [[]], '0000000000000000'],
    ['yat', [1, [2]], '01000000080000000200000000000000'],
    ['ay', [Buffer.from([1, 2])], '020000000102'],
    ['su(i)as', [], 'structure'],
  ])('writes %s', (signature, values, bytes) => {
    // The third column holds either the expected bytes or a word from the expected error.
    if (bytes === 'structure') expect(() => marshal(signature, values)).toThrow(bytes);
    else expect(hex(marshal(signature, values))).toBe(bytes);
  });

  it('reads back what it wrote, 64-bit numbers whole', () => {
    // Dictionaries are read back as lists of pairs and byte arrays as Buffers, so the values are
    // given in those forms to compare equal.
    const signature = 'ybnqiuxtdsogvaya(ib)a{sv}';
    const values: Value[] = [
      ...[7, true, -5, 65535, -2147483648, 4294967295, -(2n ** 63n), 2n ** 64n - 1n, 0.1, 'tää', '/a/b', 'a{sv}'],
      { sig: 'as', value: ['x', ''] },
      Buffer.from([0, 255]),
      [
        [1, false],
        [-1, true],
      ],
      [['key', { sig: 'i', value: 3 }]],
    ];
    expect(unmarshal(signature, marshal(signature, values))).toEqual(values);
  });

  it.each([...'ybnqiuxtd'])('writes a %s wherever the buffer has to grow', (code) => {
    // A text takes 4 + length + 1 bytes, so 507 letters fill the first 512 bytes exactly and the
    // number after them forces the growth. From 508 letters on, the text itself does.
    for (let length = 500; length <= 520; length++) {
      const values = ['x'.repeat(length), code === 'b' ? true : 'xt'.includes(code) ? 7n : 7];
      expect(unmarshal(`s${code}`, marshal(`s${code}`, values))).toEqual(values);
    }
  });

  it('writes a record like the same dictionary in pairs', () => {
    const record = { b: { sig: 'i', value: 1 }, a: { sig: 's', value: 'x' } };
    expect(marshal('a{sv}', [record])).toEqual(marshal('a{sv}', [Object.entries(record)]));
  });

  // The first two errors come from Node and BigInt: n is not masked like q, and a fraction has no
  // BigInt.
  it.each<[string, Value, string]>([
    ['n', 40000, 'out of range'],
    ['x', 0.5, 'cannot be converted'],
    ['v', { sig: 'ii', value: 1 }, 'a variant holds one value, not ii'],
    ['v', 'text', 'a variant is { sig, value }'],
  ])('refuses to write a bad %s', (signature, value, message) => {
    expect(() => marshal(signature, [value])).toThrow(message);
  });

  it.each(['a', '(i', '{sss}', 'z', ')', '()', 'a()'])('refuses the signature %s', (signature) => {
    expect(() => types(signature)).toThrow(`bad signature ${signature}`);
  });

  it('reads 40 levels and no more', () => {
    // The outer variant is read at depth 0, so nested(39) has its final byte at depth 40, the last
    // one allowed. One more level puts it at 41.
    expect(unmarshal('v', marshal('v', [nested(39)]))).toHaveLength(1);
    expect(() => unmarshal('v', marshal('v', [nested(40)]))).toThrow('nested too deep');
  });

  // The first length is 4294967295. Adding the ending zero does not overflow in a JavaScript
  // number, so the bounds check still sees it.
  it.each([
    ['s', 'ffffffff41'],
    ['ai', '0800000001000000'],
    ['ay', 'ffffff7f00'],
    ['t', '00'],
  ])('refuses a %s that runs past its message', (signature, bytes) => {
    expect(() => unmarshal(signature, Buffer.from(bytes, 'hex'))).toThrow('ends inside a value');
  });
});

describe('messages', () => {
  it('writes the first call byte for byte', () => {
    const hello = build({
      type: TYPE.CALL,
      serial: 1,
      path: '/org/freedesktop/DBus',
      iface: 'org.freedesktop.DBus',
      member: 'Hello',
      destination: 'org.freedesktop.DBus',
    });
    expect(hello).toHaveLength(128);
    // The field array takes 0x6d = 109 bytes after the 16 fixed ones, so the header ends at 125
    // and is padded to 128. The path has 0x15 = 21 letters.
    expect(hex(hello.subarray(0, 24))).toBe('6c0100010000000001000000' + '6d000000' + '01016f0015000000');
    expect(hex(hello.subarray(122))).toBe('757300000000'); // "us", its end, and the gap
  });

  it('reads a big-endian message', () => {
    // The fields are 8 + 7 = 15 bytes long, which ends the header at 31. The single 00 is the gap
    // up to 32, where the body starts.
    const fields = '0000000f' + '0501750000000007' + '08016700017500' + '00';
    const bytes = Buffer.from(`4202000100000004${'00000009'}${fields}0000002a`, 'hex');
    expect(parse(bytes)).toEqual({
      used: bytes.length,
      message: { type: TYPE.RETURN, flags: 0, serial: 9, replySerial: 7, signature: 'u', body: [42] },
    });
  });

  it('refuses foreign bytes and messages over 64 MiB from the first 16 bytes', () => {
    expect(parse(Buffer.from('6c010001', 'hex'))).toBeUndefined();
    expect(() => parse(Buffer.alloc(16))).toThrow('not a D-Bus message');
    // The body length is 0x04000000, exactly 64 MiB. The limit counts the header too, so the
    // message is 16 bytes over.
    const large = Buffer.from('6c010001' + '00000004' + '01000000' + '00000000', 'hex');
    expect(() => parse(large)).toThrow(`a message of ${64 * 1024 * 1024 + 16} bytes`);
  });
});
