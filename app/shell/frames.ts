export interface Frame {
  json: string;
  bytes: Buffer;
}

/** A frame: u32 length of the rest, u32 length of the JSON, the JSON, bytes. Little-endian. */
export function frameHead(json: Uint8Array, bytes?: Uint8Array): Buffer {
  const head = Buffer.alloc(8);
  head.writeUInt32LE(4 + json.length + (bytes?.length ?? 0), 0);
  head.writeUInt32LE(json.length, 4);
  return head;
}

/** Takes the pieces of a stream and gives the frames that they complete. */
export function createFrameReader(): (piece: Buffer) => Frame[] {
  let pieces: Buffer[] = [];
  let length = 0;
  let wanted = 8;

  return (piece) => {
    pieces.push(piece);
    length += piece.length;
    const frames: Frame[] = [];
    // Joined only when something is complete: a long frame comes in thousands of pieces.
    while (length >= wanted) {
      const all = pieces.length === 1 && pieces[0] ? pieces[0] : Buffer.concat(pieces);
      const end = 4 + all.readUInt32LE(0);
      if (length >= end) {
        const middle = 8 + all.readUInt32LE(4);
        frames.push({ json: all.toString('utf8', 8, middle), bytes: all.subarray(middle, end) });
        pieces = [all.subarray(end)];
        length -= end;
        wanted = 8;
      } else {
        pieces = [all];
        wanted = end;
      }
    }
    return frames;
  };
}
