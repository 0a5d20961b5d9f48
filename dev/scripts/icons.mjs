// Draws the tray glyphs and the application icon: the line at rest, opened into a ribbon by a voice.
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { deflateSync } from 'node:zlib';

const assets = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../app/assets');
const SAMPLES = 8;

const BLACK = [0, 0, 0];
const WHITE = [255, 255, 255];
const GROUND = [12, 12, 14];
const LIME = [198, 255, 61];

/** The humps of the voice: where, how high, how wide. */
const HUMPS = [
  [-0.5, 0.5, 0.12],
  [-0.08, 1, 0.13],
  [0.42, 0.62, 0.12],
];

/** Half the ribbon's height at a place from -1 to 1, as a share of its greatest. */
function ribbon(at) {
  if (Math.abs(at) >= 1) return 0;
  const taper = (1 - at * at) ** 0.5;
  const voice = HUMPS.reduce((sum, [place, high, wide]) => sum + high * Math.exp(-(((at - place) / wide) ** 2)), 0);
  return taper * (0.13 + 0.87 * Math.min(1, voice));
}

const insideGlyph = (width, height) => (x, y) => Math.abs(y - 0.5) <= (ribbon((x - 0.5) / (width / 2)) * height) / 2;

function insideCorners(x, y, inset, radius) {
  const [dx, dy] = [x, y].map((at) => Math.max(0, Math.abs(at - 0.5) - (0.5 - inset - radius)));
  return Math.hypot(dx, dy) <= radius;
}

/** How much of a pixel lies inside, from 0 to 1. */
function coverage(size, column, row, inside) {
  let hits = 0;
  for (let i = 0; i < SAMPLES * SAMPLES; i++) {
    const x = (column + ((i % SAMPLES) + 0.5) / SAMPLES) / size;
    const y = (row + (Math.floor(i / SAMPLES) + 0.5) / SAMPLES) / size;
    if (inside(x, y)) hits += 1;
  }
  return hits / SAMPLES ** 2;
}

function draw(size, pixel) {
  const rows = Buffer.alloc(size * (size * 4 + 1));
  for (let row = 0; row < size; row++) {
    for (let column = 0; column < size; column++) {
      rows.set(pixel(column, row).map(Math.round), row * (size * 4 + 1) + 1 + column * 4);
    }
  }
  return png(size, rows);
}

function glyph(size, colour) {
  const inside = insideGlyph(0.96, 0.68);
  return draw(size, (column, row) => [...colour, 255 * coverage(size, column, row, inside)]);
}

function applicationIcon(size) {
  const card = (x, y) => insideCorners(x, y, 0.04, 0.21);
  const voice = insideGlyph(0.68, 0.44);
  return draw(size, (column, row) => {
    const ink = coverage(size, column, row, voice);
    const mixed = GROUND.map((channel, index) => channel + (LIME[index] - channel) * ink);
    return [...mixed, 255 * coverage(size, column, row, card)];
  });
}

const TABLE = Uint32Array.from({ length: 256 }, (_, index) => {
  let value = index;
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
  return value;
});

function chunk(name, data) {
  const body = Buffer.concat([Buffer.from(name), data]);
  const crc = body.reduce((sum, byte) => TABLE[(sum ^ byte) & 0xff] ^ (sum >>> 8), 0xffffffff) ^ 0xffffffff;
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  check.writeUInt32BE(crc >>> 0);
  return Buffer.concat([length, body, check]);
}

function png(size, rows) {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(size, 0);
  header.writeUInt32BE(size, 4);
  header.set([8, 6], 8);
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  const chunks = [
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows, { level: 9 })),
    chunk('IEND', Buffer.alloc(0)),
  ];
  return Buffer.concat([signature, ...chunks]);
}

await mkdir(path.join(assets, 'tray'), { recursive: true });
for (const [name, size, colour] of [
  ['trayTemplate', 16, BLACK],
  ['trayWhite', 24, WHITE],
  ['trayBlack', 24, BLACK],
]) {
  await writeFile(path.join(assets, 'tray', `${name}.png`), glyph(size, colour));
  await writeFile(path.join(assets, 'tray', `${name}@2x.png`), glyph(size * 2, colour));
}
for (const size of [256, 512]) await writeFile(path.join(assets, `icon_${size}.png`), applicationIcon(size));
