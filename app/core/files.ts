import { chmodSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';

let written = 0;

const besideOf = (file: string) => `${file}.${process.pid}-${++written}.new`;

/** Written beside and renamed, so that a crash leaves the old content or the new, never half of it. */
export function replaceFileSync(file: string, data: string | Uint8Array, mode?: number): void {
  const beside = besideOf(file);
  try {
    writeFileSync(beside, data, { mode, flag: 'wx' });
    renameSync(beside, file);
  } catch (failure) {
    rmSync(beside, { force: true });
    throw failure;
  }
}

export async function replaceFile(file: string, data: string | Uint8Array, mode?: number): Promise<void> {
  const beside = besideOf(file);
  try {
    await writeFile(beside, data, { mode, flag: 'wx' });
    await rename(beside, file);
  } catch (failure) {
    await rm(beside, { force: true });
    throw failure;
  }
}

/** Its files hold what was said and copied: nobody else on this computer may read them. */
export function makePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
}
