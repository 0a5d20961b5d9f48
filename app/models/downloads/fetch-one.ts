import { createHash } from 'node:crypto';
import { createReadStream, statSync } from 'node:fs';
import { type FileHandle, open, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { reasonOf } from '../../core/errors';
import { syncFile } from '../../core/files';

export interface WantedFile {
  name: string;
  bytes: number;
  /** 64 lowercase hexadecimal digits. */
  sha256: string;
}

export interface FetchOptions {
  /** Where it comes from. */
  address: string;
  /** Where it belongs; what has come until now lies there as "<name>.part". */
  folder: string;
  signal: AbortSignal;
  /** How many of its bytes are on the disk, and how many of them came just now. */
  progress(done: number, received: number): void;
  log(line: string): void;
}

const TRIES = 6;
const STALL_MS = 20_000;
const LONGEST_PAUSE_MS = 8000;
const STOPPED = 'the server stopped sending';

/** -1: there is none. */
export function sizeOf(file: string): number {
  try {
    return statSync(file, { throwIfNoEntry: false })?.size ?? -1;
  } catch {
    return -1;
  }
}

/** No later attempt can help. */
class Hopeless extends Error {}
class Stalled extends Error {}
/** All of it has come, and it is something else. */
export class WrongContent extends Error {}

const onDisk = <Result>(work: Promise<Result>): Promise<Result> =>
  work.catch((failure) => {
    throw new Hopeless(reasonOf(failure), { cause: failure });
  });

async function digestOf(file: string, signal: AbortSignal): Promise<string> {
  const digest = createHash('sha256');
  for await (const piece of createReadStream(file, { signal, highWaterMark: 256 * 1024 })) digest.update(piece);
  return digest.digest('hex');
}

/** A sign-in page of the network, or another file, would spoil what is there. */
function checkAnswer(answer: Response, name: string, offset: number, bytes: number): void {
  if (answer.status !== 200 && answer.status !== 206) throw new Error(`HTTP ${answer.status} for ${name}`);
  const length = answer.headers.get('content-length');
  const range = answer.headers.get('content-range');
  const isOther =
    answer.status === 200
      ? (length && Number(length) !== bytes) || answer.headers.get('content-type')?.startsWith('text/html')
      : range && !range.startsWith(`bytes ${offset}-`);
  if (isOther) throw new Error(STOPPED);
}

/**
 * Fetches a file of a model: in as many pieces as the connection needs, going on from where the last one ended, later
 * too. It gets its name only when its digest is the one expected.
 */
export async function fetchOne({ name, bytes, sha256 }: WantedFile, options: FetchOptions): Promise<void> {
  const { address, folder, signal, progress, log } = options;
  const file = path.join(folder, name);
  const part = `${file}.part`;
  const arrived = () => Math.max(0, sizeOf(part));

  if (sizeOf(file) === bytes) return progress(bytes, 0);
  if (arrived() > bytes) await rm(part);

  async function attempt(): Promise<void> {
    const stalled = new AbortController();
    const stall = setTimeout(() => stalled.abort(), STALL_MS).unref();
    let opened: FileHandle | undefined;
    try {
      let offset = arrived();
      const answer = await fetch(address, {
        signal: AbortSignal.any([signal, stalled.signal]),
        // Packed on the way, a range would mean other bytes.
        headers: { 'accept-encoding': 'identity', ...(offset > 0 && { range: `bytes=${offset}-` }) },
      });
      checkAnswer(answer, name, offset, bytes);
      if (answer.status === 200) offset = 0;
      opened = await onDisk(open(part, offset > 0 ? 'a' : 'w'));
      progress(offset, 0);
      for await (const piece of answer.body ?? []) {
        await onDisk(opened.appendFile(piece));
        stall.refresh();
        offset += piece.length;
        if (offset > bytes) return;
        progress(offset, piece.length);
      }
    } catch (failure) {
      throw stalled.signal.aborted ? new Stalled(STOPPED) : failure;
    } finally {
      clearTimeout(stall);
      await opened?.close();
    }
  }

  for (let failures = 0; arrived() < bytes; ) {
    const before = arrived();
    let failure: unknown;
    try {
      await attempt();
      // A filter that answers with a page of its own would be asked for ever.
      if (arrived() <= before) failure = new Error(STOPPED);
    } catch (reason) {
      failure = reason;
    }
    if (signal.aborted) throw new Error('cancelled');
    if (failure instanceof Hopeless) throw failure;
    if (!failure) continue;
    failures += 1;
    if (failures === TRIES) throw new Error(`${reasonOf(failure)} (${TRIES} tries)`);
    const why = failure instanceof Stalled ? `no data for ${STALL_MS / 1000} s` : reasonOf(failure);
    log(`${name} paused at ${Math.round(arrived() / 1e6)} MB (${why}); going on from there`);
    await pause(Math.min(LONGEST_PAUSE_MS, 1000 * failures), undefined, { signal, ref: false });
  }

  if (arrived() !== bytes || (await digestOf(part, signal)) !== sha256) {
    await rm(part);
    throw new WrongContent(`checksum mismatch for ${name}`);
  }
  await syncFile(part);
  await rename(part, file);
}
