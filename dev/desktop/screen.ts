/*
 * Copies a rectangle of the screen, or all of it, into a buffer, and gives out single colours or a
 * PNG from that copy. The file's header tells where the pixels begin and how long a row is. The
 * file is closed before the Picture is returned, so later changes on the screen don't reach it.
 */
import { closeSync, openSync, readSync } from 'node:fs';
import { crc32, deflateSync } from 'node:zlib';

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Picture {
  width: number;
  height: number;
  /** "#rrggbb" */
  colourAt(x: number, y: number): string;
  png(): Buffer;
}

/** Reads the X server's own picture memory (a file in XWD form): no process, and quick enough to watch a change. */
export function readScreen(file: string, area?: Area): Picture {
  const screen = openSync(file, 'r');
  const read = (from: number, length: number) => {
    const bytes = Buffer.alloc(length);
    readSync(screen, bytes, 0, length, from);
    return bytes;
  };
  const header = read(0, 100);
  const field = (index: number) => header.readUInt32BE(index * 4);
  // The pixels lie behind the header and a colour table of 12 bytes an entry: with a header of 160
  // bytes and 256 colours they start at 160 + 3072 = 3232.
  const [start, screenWidth, screenHeight, stride] = [field(0) + field(19) * 12, field(4), field(5), field(12)];
  const { x: left, y: top, ...size } = area ?? { x: 0, y: 0, width: screenWidth, height: screenHeight };
  const width = Math.min(size.width, screenWidth - left);
  const height = Math.min(size.height, screenHeight - top);
  const memory = read(start + top * stride, height * stride);
  closeSync(screen);
  // Whole rows were read, beginning with the area's first, so left is added here and top is not.
  const offset = (x: number, y: number) => y * stride + (left + x) * 4;

  return {
    width,
    height,
    colourAt: (x, y) => `#${(memory.readUInt32LE(offset(x, y)) & 0xffffff).toString(16).padStart(6, '0')}`,
    png() {
      const rows = Buffer.alloc((width * 3 + 1) * height);
      let to = 0;
      for (let y = 0; y < height; y++) {
        rows[to++] = 0;
        for (let x = 0, from = offset(0, y); x < width; x++, from += 4) {
          // Turns the byte order round: 99 66 33 in memory is read as 0x336699 and written as 33
          // 66 99.
          to = rows.writeUIntBE(memory.readUIntLE(from, 3), to, 3);
        }
      }
      const header = Buffer.alloc(13);
      header.writeUInt32BE(width, 0);
      header.writeUInt32BE(height, 4);
      header.set([8, 2, 0, 0, 0], 8);
      const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
      const parts = [chunk('IHDR', header), chunk('IDAT', deflateSync(rows, { level: 3 })), chunk('IEND')];
      return Buffer.concat([signature, ...parts]);
    },
  };
}

function chunk(name: string, data = Buffer.alloc(0)): Buffer {
  const named = Buffer.concat([Buffer.from(name), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  // PNG's checksum covers the name and the data, but not the length.
  frame.writeUInt32BE(crc32(named), 4);
  return Buffer.concat([frame.subarray(0, 4), named, frame.subarray(4)]);
}
