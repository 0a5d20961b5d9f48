import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { codeOf } from '../../core/errors';
import { run } from '../../platform/run';
import { sizeOf } from '../downloads/fetch-one';
import { archiveOf, type VoiceEntry } from './catalogue';
import { describe, type InstallRecord, modelName, RECORD } from './voice-files';

/** A slow disk has a long way with a big voice. */
const UNPACK_MS = 600_000;

/** Behind the reason it only says that it gives up. */
const GIVES_UP = /exiting now|exiting with failure/i;

async function unpack(archive: string, into: string, top: string): Promise<void> {
  // The sounds come from the system's library, whose data they would double.
  const unwanted = ['*/espeak-ng-data/*', '*.py', '*.sh'].map((pattern) => `--exclude=${pattern}`);
  const { ok, stderr, error } = await run('tar', ['-xjf', archive, '-C', into, ...unwanted, `${top}/`], {
    timeoutMs: UNPACK_MS,
    env: { LC_ALL: 'C' },
  });
  if (ok) return;
  const reason = stderr.split('\n').filter((line) => line.trim() && !GIVES_UP.test(line));
  throw new Error(reason.length > 0 ? `tar: ${reason.at(-1)?.replace(/^tar: /, '')}` : (error ?? 'tar failed'));
}

async function moveParts({ id }: VoiceEntry, from: string, to: string): Promise<void> {
  await mkdir(to);
  for (const name of [`${id}.onnx`, 'tokens.txt', `${id}.onnx.json`, 'MODEL_CARD', 'README.md']) {
    await rename(path.join(from, name), path.join(to, name)).catch((failure) => {
      if (codeOf(failure) !== 'ENOENT') throw failure;
    });
  }
}

/** Takes a voice out of its archive. It takes the place of the one before only when it is whole. */
export async function installVoice(
  entry: VoiceEntry,
  language: string,
  { archive, work, folder, signal }: { archive: string; work: string; folder: string; signal: AbortSignal },
): Promise<void> {
  await unpack(archive, work, archiveOf(entry));
  const top = path.join(work, archiveOf(entry));
  const ready = entry.kind === 'melo' ? top : path.join(work, 'ready');
  if (ready !== top) await moveParts(entry, top, ready);

  const onnx = sizeOf(path.join(ready, modelName(entry)));
  const tokens = sizeOf(path.join(ready, 'tokens.txt'));
  if (onnx <= 0 || tokens <= 0) throw new Error('the archive has no model');
  const { type = 'espeak', espeak = entry.espeak ?? language } = describe(ready, entry);
  const record: InstallRecord = { at: new Date().toISOString(), onnx, tokens, espeak, type };
  await writeFile(path.join(ready, RECORD), JSON.stringify(record));

  signal.throwIfAborted();
  await rm(folder, { recursive: true, force: true });
  await rename(ready, folder);
}
