import { deflateSync } from 'node:zlib';
import { describe, expect, it } from 'vitest';
import { createPictures } from './pictures';
import { decodePng, encodePng } from './png';

const pictures = createPictures();
const png = (width: number, height: number, ...rgba: number[]) => encodePng({ width, height, rgba: Buffer.from(rgba) });

describe('pictures', () => {
  it('gives blue, green, red and alpha, premultiplied', () => {
    const picture = pictures.fromPng(png(1, 1, 0x20, 0x40, 0x80, 0x80));
    expect([...picture.bitmap()]).toEqual([0x40, 0x20, 0x10, 0x80]);
    expect(picture.bitmap(2)).toHaveLength(16);
  });

  it('keeps the colour of an edge when it shrinks', () => {
    const half = pictures.fromPng(png(2, 1, 255, 0, 0, 255, 0, 0, 0, 0)).resize(1, 1);
    expect(decodePng(Buffer.from(half.png()))?.rgba).toEqual(Buffer.from([255, 0, 0, 128]));
  });

  it('reads each way in which a row may be stored', () => {
    // The grey values 10 20 / 30 40 five times, each time after another filter.
    const rows = [
      [0, 10, 20],
      [1, 30, 10],
      [2, 236, 236],
      [3, 25, 15],
      [4, 236, 10],
    ];
    const made = png(2, 5, ...new Array(40).fill(0));
    const head = made.indexOf('IHDR');
    // Grey instead of colour with alpha; the reader has no use for the checksums.
    made[head + 13] = 0;
    const body = deflateSync(Buffer.from(rows.flat()));
    const length = Buffer.alloc(4);
    length.writeUInt32BE(body.length);
    const data = [length, Buffer.from('IDAT'), body, Buffer.alloc(4)];
    const grey = Buffer.concat([made.subarray(0, head + 21), ...data, Buffer.alloc(12)]);
    const pixels = decodePng(grey)?.rgba ?? Buffer.alloc(0);
    const values = [...pixels].filter((_, at) => at % 4 === 0);
    expect(values).toEqual([10, 20, 30, 40, 10, 20, 30, 40, 10, 20]);
  });

  it('makes an empty picture of what is none', () => {
    for (const bytes of [Buffer.from('no picture'), png(2, 2, ...new Array(16).fill(1)).subarray(0, 50)]) {
      expect(pictures.fromPng(bytes).isEmpty()).toBe(true);
    }
    expect(() => pictures.fromFile('/nowhere/icon.png')).toThrow('ENOENT');
  });
});
