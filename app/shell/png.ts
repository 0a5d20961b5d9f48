import { deflateSync, inflateSync } from 'node:zlib';

/** Four bytes a pixel: red, green, blue, alpha. */
export interface Pixels {
  width: number;
  height: number;
  rgba: Buffer;
}

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const GREY = 0;
const COLOUR = 2;
const PALETTE = 3;
const GREY_ALPHA = 4;
const COLOUR_ALPHA = 6;
const SAMPLES: Record<number, number> = { [GREY]: 1, [COLOUR]: 3, [PALETTE]: 1, [GREY_ALPHA]: 2, [COLOUR_ALPHA]: 4 };
/** Far above any icon: a file that claims more is damaged, or means harm. */
const LARGEST_SIDE = 8192;

function checksum(bytes: Buffer): number {
  let sum = 0xffffffff;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit += 1) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0);
  }
  return (sum ^ 0xffffffff) >>> 0;
}

function chunk(name: string, data: Buffer): Buffer {
  const all = Buffer.alloc(12 + data.length);
  all.writeUInt32BE(data.length, 0);
  all.write(name, 4, 'latin1');
  data.copy(all, 8);
  all.writeUInt32BE(checksum(all.subarray(4, 8 + data.length)), 8 + data.length);
  return all;
}

export function encodePng({ width, height, rgba }: Pixels): Buffer {
  const head = Buffer.alloc(13);
  head.writeUInt32BE(width, 0);
  head.writeUInt32BE(height, 4);
  head.set([8, COLOUR_ALPHA, 0, 0, 0], 8);
  const rows = Buffer.alloc((width * 4 + 1) * height);
  for (let y = 0; y < height; y += 1) rgba.copy(rows, y * (width * 4 + 1) + 1, y * width * 4, (y + 1) * width * 4);
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', head),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function readChunks(png: Buffer): Map<string, Buffer> {
  const chunks = new Map<string, Buffer>();
  for (let at = SIGNATURE.length; at + 12 <= png.length; ) {
    const length = png.readUInt32BE(at);
    const name = png.toString('latin1', at + 4, at + 8);
    const data = png.subarray(at + 8, at + 8 + length);
    chunks.set(name, name === 'IDAT' ? Buffer.concat([chunks.get(name) ?? Buffer.alloc(0), data]) : data);
    at += 12 + length;
  }
  return chunks;
}

/** Each row is stored as its difference from what lies left of it and above it. */
function undoFilters(rows: Buffer, stride: number, height: number, step: number): Buffer {
  const out = Buffer.alloc(stride * height);
  for (let y = 0; y < height; y += 1) {
    const filter = rows[y * (stride + 1)] ?? 0;
    for (let x = 0; x < stride; x += 1) {
      const at = y * stride + x;
      const left = x >= step ? (out[at - step] ?? 0) : 0;
      const above = y > 0 ? (out[at - stride] ?? 0) : 0;
      const corner = x >= step && y > 0 ? (out[at - stride - step] ?? 0) : 0;
      const guess = left + above - corner;
      const [a, b, c] = [Math.abs(guess - left), Math.abs(guess - above), Math.abs(guess - corner)];
      const paeth = a <= b && a <= c ? left : b <= c ? above : corner;
      const predicted = [0, left, above, (left + above) >> 1, paeth][filter] ?? 0;
      out[at] = (rows[y * (stride + 1) + 1 + x] ?? 0) + predicted;
    }
  }
  return out;
}

/** None for what is no PNG, or one of the rare forms (interlaced, fewer than 8 bits a sample). */
export function decodePng(png: Buffer): Pixels | null {
  if (!png.subarray(0, SIGNATURE.length).equals(SIGNATURE)) return null;
  const chunks = readChunks(png);
  const head = chunks.get('IHDR');
  const data = chunks.get('IDAT');
  if (!head || head.length < 13 || !data) return null;
  const [width, height] = [head.readUInt32BE(0), head.readUInt32BE(4)];
  const [bits = 0, kind = 0, , , interlaced] = head.subarray(8);
  const samples = SAMPLES[kind];
  if (!samples || (bits !== 8 && bits !== 16) || interlaced || Math.max(width, height) > LARGEST_SIDE) return null;

  const step = (samples * bits) / 8;
  const stride = width * step;
  const rows = inflateSync(data, { maxOutputLength: (stride + 1) * height });
  const raw = undoFilters(rows, stride, height, step);
  const palette = chunks.get('PLTE');
  const transparency = kind === PALETTE ? chunks.get('tRNS') : undefined;
  const rgba = Buffer.alloc(width * height * 4);
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    // Of 16 bits the first 8 are enough.
    const sample = (index: number) => raw[pixel * step + (index * bits) / 8] ?? 0;
    if (kind === PALETTE) {
      const entry = sample(0);
      palette?.copy(rgba, pixel * 4, entry * 3, entry * 3 + 3);
      rgba[pixel * 4 + 3] = transparency?.[entry] ?? 255;
      continue;
    }
    const grey = kind === GREY || kind === GREY_ALPHA;
    const alpha = kind === GREY_ALPHA ? sample(1) : kind === COLOUR_ALPHA ? sample(3) : 255;
    rgba.set([sample(0), sample(grey ? 0 : 1), sample(grey ? 0 : 2), alpha], pixel * 4);
  }
  return { width, height, rgba };
}
