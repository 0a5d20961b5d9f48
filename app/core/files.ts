import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, rename, rm, writeFile } from 'node:fs/promises';
import { quietly } from './background';

/** Never the name of one that an earlier run left: that may hold the only copy of what was said. */
const besideOf = (file: string) => `${file}.${randomBytes(6).toString('hex')}.new`;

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

/** Has the disk take it: a power cut takes back what is only in memory. A busy disk needs seconds for that. */
export async function syncFile(file: string): Promise<void> {
  const opened = await open(file, 'r+');
  try {
    await opened.sync();
  } finally {
    await opened.close();
  }
}

/** What waits for the disk before it takes its name, by that name. */
const coming = new Map<string, string>();

function arrive(file: string): void {
  const beside = coming.get(file);
  coming.delete(file);
  if (beside) renameSync(beside, file);
}

/** For the end of the program, which finds the disk still busy. */
export function finishLasting(): void {
  for (const file of coming.keys()) quietly(() => arrive(file));
}

/**
 * Past a power cut too the old content is there or the new, which takes the name once the disk has it. Nobody waits for
 * that: who reads with `readLasting` has the new at once.
 */
export function replaceLasting(file: string, data: string): void {
  const beside = besideOf(file);
  try {
    writeFileSync(beside, data, { flag: 'wx' });
  } catch (failure) {
    rmSync(beside, { force: true });
    throw failure;
  }
  dropComing(file);
  coming.set(file, beside);
  quietly(async () => {
    await syncFile(beside).catch(() => {});
    if (coming.get(file) === beside) arrive(file);
  });
}

export const readLasting = (file: string): string => readFileSync(coming.get(file) ?? file, 'utf8');

export function removeLasting(file: string): void {
  dropComing(file);
  rmSync(file, { force: true });
}

function dropComing(file: string): void {
  const beside = coming.get(file);
  coming.delete(file);
  if (beside) rmSync(beside, { force: true });
}

/** Its files hold what was said and copied: nobody else on this computer may read them. */
export function makePrivateFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
}
