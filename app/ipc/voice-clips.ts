import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { codeOf } from '../core/errors';

export type VoiceClips = ReturnType<typeof createVoiceClips>;

const KEPT_MS = 30 * 24 * 3600 * 1000;
const isClip = (name: string) => name.startsWith('murvo-') && name.endsWith('.mp3');

const two = (value: number) => String(value).padStart(2, '0');

/** "2025-11-09-143005", where the person is. */
export function fileStamp(now: Date): string {
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(two).join('');
  return [now.getFullYear(), two(now.getMonth() + 1), two(now.getDate()), time].join('-');
}

/**
 * Voice messages as files in a folder that the person sees: programs locked into a sandbox can take a file from there,
 * but not from a hidden or a temporary folder.
 */
export function createVoiceClips(downloads: string) {
  const folder = path.join(downloads, 'Murvo');

  /** The service keeps them all; these are for handing on. */
  async function prune(): Promise<void> {
    const names = await readdir(folder).catch(() => []);
    const forget = async (file: string) => {
      const { mtimeMs } = await stat(file);
      if (mtimeMs < Date.now() - KEPT_MS) await rm(file);
    };
    await Promise.allSettled(names.filter(isClip).map((name) => forget(path.join(folder, name))));
  }

  /** Two clips of one second both stay. */
  async function write(bytes: Uint8Array, number = 1): Promise<string> {
    const name = `murvo-${fileStamp(new Date())}${number > 1 ? `-${number}` : ''}.mp3`;
    const file = path.join(folder, name);
    try {
      await writeFile(file, bytes, { flag: 'wx' });
      return file;
    } catch (failure) {
      if (codeOf(failure) === 'EEXIST') return write(bytes, number + 1);
      await rm(file, { force: true });
      throw failure;
    }
  }

  return {
    folder,
    async add(bytes: Uint8Array): Promise<string> {
      await mkdir(folder, { recursive: true });
      await prune();
      return write(bytes);
    },
    /** The file that a page names when it is one of these clips and still there, else none. */
    async find(file: string): Promise<string | null> {
      if (path.dirname(file) !== folder || !isClip(path.basename(file))) return null;
      const found = await stat(file).catch(() => null);
      return found?.isFile() ? file : null;
    },
  };
}
