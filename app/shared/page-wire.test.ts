import { describe, expect, it } from 'vitest';
import { pack, unpack } from './page-wire';

describe('the way of a payload between page and program', () => {
  it('brings bytes back to where they were, aligned, and everything else as it was', () => {
    const samples = new Float32Array([0.5, -1, 0.25]);
    const inside = new Uint8Array([9, 1, 2, 3, 9]).subarray(1, 4);
    const { value, places, bytes } = pack({
      serial: 7,
      odd: inside,
      take: { pcm: samples, list: [1, samples.buffer], none: undefined, at: new Date(0) },
    });
    const crossed = JSON.parse(JSON.stringify({ value, places }));
    const result = unpack(crossed.value, crossed.places, Buffer.concat(bytes)) as {
      odd: Uint8Array;
      take: { pcm: Uint8Array; list: unknown[] };
    };
    expect(result).toMatchObject({ serial: 7, take: { at: '1970-01-01T00:00:00.000Z' } });
    expect([...result.odd]).toEqual([1, 2, 3]);
    const { pcm } = result.take;
    expect(new Float32Array(pcm.buffer, pcm.byteOffset, 3)).toEqual(samples);
    expect(result.take.list[1]).toEqual(pcm);
  });

  it('carries bytes that are the whole payload, and none', () => {
    const { value, places, bytes } = pack(new Uint8Array([1, 2]));
    expect(unpack(value, places, Buffer.concat(bytes))).toEqual(new Uint8Array([1, 2]));
    expect(unpack(undefined, [], new Uint8Array())).toBeUndefined();
  });

  it('ignores places that the value does not have', () => {
    const value = unpack(
      { a: 1 },
      [
        [['__proto__', 'valueOf'], 1],
        [['b'], 1],
      ],
      new Uint8Array(2),
    );
    expect(value).toEqual({ a: 1 });
    expect(typeof Object.prototype.valueOf).toBe('function');
    expect(unpack({ a: 1 }, [[['a'], 2 ** 40]], new Uint8Array(2))).toEqual({ a: 1 });
  });
});
