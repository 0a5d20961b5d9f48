/*
 * Keeps bytes under an id, in memory when no folder is given and otherwise as one file for each
 * id. Both forms give undefined for an unknown id and let it be removed without an error.
 */
import { mkdirSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';

export interface Blobs {
  put(id: string, bytes: Buffer): Promise<void>;
  get(id: string): Promise<Buffer | undefined>;
  remove(id: string): Promise<void>;
}

/** Pictures, clips and voiced texts, beside the state file; the ids are this service's own. */
export function createBlobs(folder: string | undefined): Blobs {
  if (!folder) {
    const held = new Map<string, Buffer>();
    return {
      async put(id, bytes) {
        held.set(id, bytes);
      },
      get: async (id) => held.get(id),
      async remove(id) {
        held.delete(id);
      },
    };
  }
  // Only the last part of an id counts, so "a/b" lands in the folder as "b" and not in a
  // subfolder.
  const place = (id: string) => path.join(folder, path.basename(id));
  return {
    async put(id, bytes) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      await writeFile(place(id), bytes, { mode: 0o600 });
    },
    // Any failure to read, not just a missing file, comes out as undefined.
    get: (id) => readFile(place(id)).catch(() => undefined),
    remove: (id) => rm(place(id), { force: true }),
  };
}
