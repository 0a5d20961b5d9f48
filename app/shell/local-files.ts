import { createReadStream } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { SchemeRequest, SchemeResponse } from './contract';

const TYPES: Record<string, string> = { '.mp3': 'audio/mpeg', '.wav': 'audio/wav', '.webm': 'audio/webm' };

const isBelow = (file: string, folder: string) => file.startsWith(folder + path.sep);

/** The bytes that "bytes=5-", "bytes=5-9" or "bytes=-5" means, or none when the file has no such bytes. */
function readRange(range: string, size: number): { start: number; end: number } | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(range) ?? [];
  if (!first && !last) return { start: 0, end: size - 1 };
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start <= end ? { start, end } : null;
}

/**
 * Plays the person's own sound files in a page, which asks for them by `soundAddress`. Only sound, and only out of
 * these folders, links followed first.
 */
export function createSoundFiles(folders: readonly string[]): (request: SchemeRequest) => Promise<SchemeResponse> {
  return async ({ url, headers: { range } }) => {
    try {
      const file = await realpath(decodeURIComponent(new URL(url).pathname));
      const type = TYPES[path.extname(file).toLowerCase()];
      const allowed = await Promise.all(folders.map((folder) => realpath(folder).catch(() => null)));
      if (!type || !allowed.some((folder) => folder !== null && isBelow(file, folder))) return { status: 404 };
      const { size } = await stat(file);
      const part = readRange(range ?? '', size);
      if (!part) return { status: 416 };
      const length = { 'content-type': type, 'content-length': String(part.end - part.start + 1) };
      const body = createReadStream(file, part);
      if (!range) return { status: 200, headers: length, body };
      return { status: 206, headers: { ...length, 'content-range': `bytes ${part.start}-${part.end}/${size}` }, body };
    } catch {
      return { status: 404 };
    }
  };
}
