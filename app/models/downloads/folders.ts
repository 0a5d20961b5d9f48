/*
 * Looks after one folder of files for each model tier: downloads them, removes them and tells
 * their status. A download goes through `begin` to `fetchAll`, which fetches file after file and
 * writes the mark last. `downloads` holds what is running and `errors` the last failure of a tier;
 * both are updated before `changed` is called, so a listener that reads the status sees the new
 * state.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { reasonOf } from '../../core/errors';
import type { Logger } from '../../core/logger';
import { type ModelStatus, type ModelTier, NOT_PUBLISHED } from '../../shared/models';
import type { Catalogue, CatalogueEntry } from '../catalogue';
import { fetchOne, sizeOf } from './fetch-one';
import { createPace } from './pace';

export interface FoldersPorts {
  catalogue: Catalogue;
  userData: string;
  logger: Pick<Logger, 'info' | 'warn'>;
  changed(): void;
}

interface Download {
  pace: ReturnType<typeof createPace>;
  abort: AbortController;
  /**
   * Resolves after a failed or cancelled download too, since `fetchAll` catches the failure;
   * `remove` relies on that.
   */
  ended: Promise<void>;
}

/** Written when every file has come and was checked. */
const MARK = '.verified';

/** Ready folders, for development. */
const OWN_FOLDERS: Record<ModelTier, string> = {
  fast: 'MURVO_LOCAL_MODEL_DIR',
  exact: 'MURVO_WHISPER_MODEL_DIR',
  max: 'MURVO_WHISPER_MODEL_DIR',
  translate: 'MURVO_TRANSLATE_MODEL_DIR',
};

const sizeOfAll = ({ files }: CatalogueEntry) => files.reduce((sum, { bytes }) => sum + bytes, 0);
/**
 * Digests are later compared as text with lowercase hexadecimal, so one in capitals would never
 * match and counts as unpublished.
 */
const isPublished = ({ base, files }: CatalogueEntry) =>
  base !== '' && files.every(({ sha256 }) => /^[0-9a-f]{64}$/.test(sha256));

/** The models' files on this computer: what is there, what comes, what goes. */
export function createModelFolders({ catalogue, userData, logger, changed }: FoldersPorts) {
  const downloads = new Map<ModelTier, Download>();
  const errors = new Map<ModelTier, string>();

  // With `||`, a variable set to nothing counts as unset as well. `exact` and `max` read the same
  // variable, so they then share a folder.
  const ownFolder = (tier: ModelTier) => process.env[OWN_FOLDERS[tier]] || null;
  const dirOf = (tier: ModelTier) => ownFolder(tier) ?? path.join(userData, 'models', catalogue[tier].id);

  // Compares sizes only, as a digest would mean reading every file in full; the mark stands for
  // that check. A folder from the environment needs no mark.
  function installed(tier: ModelTier): boolean {
    const folder = dirOf(tier);
    const isWhole = catalogue[tier].files.every(({ name, bytes }) => sizeOf(path.join(folder, name)) === bytes);
    return isWhole && (ownFolder(tier) !== null || existsSync(path.join(folder, MARK)));
  }

  function fail(tier: ModelTier, failure: unknown): void {
    errors.set(tier, reasonOf(failure));
    logger.warn(`local ear: ${catalogue[tier].id} download failed: ${reasonOf(failure)}`);
    changed();
  }

  async function fetchAll(tier: ModelTier, { pace, abort }: Pick<Download, 'pace' | 'abort'>): Promise<void> {
    const entry = catalogue[tier];
    const folder = dirOf(tier);
    try {
      let before = 0;
      for (const file of entry.files) {
        await fetchOne(file, {
          address: entry.base + file.name,
          folder,
          signal: abort.signal,
          // `before` is the sum of the files already done: with files of 100 and 50 bytes, 20
          // bytes into the second are reported as 120.
          progress: (done, received) => pace.arrived(before + done, received),
          log: (line) => logger.info(`local ear: ${line}`),
        });
        before += file.bytes;
      }
      // Comes after the last file, so a download that breaks off writes no mark.
      await writeFile(path.join(folder, MARK), new Date().toISOString());
      logger.info(`local ear: ${entry.id} downloaded and verified (${Math.round(sizeOfAll(entry) / 1e6)} MB)`);
      downloads.delete(tier);
      changed();
    } catch (failure) {
      // Has to go before `fail` reports, because `status` hides the error while the tier is in
      // `downloads`.
      downloads.delete(tier);
      // A cancelled download is no error, so none is stored.
      if (abort.signal.aborted) changed();
      else fail(tier, failure);
    }
  }

  function begin(tier: ModelTier): Promise<void> {
    errors.delete(tier);
    try {
      mkdirSync(dirOf(tier), { recursive: true });
    } catch (failure) {
      fail(tier, failure);
      throw failure;
    }
    const parts = { pace: createPace(sizeOfAll(catalogue[tier]), changed), abort: new AbortController() };
    const ended = fetchAll(tier, parts);
    // `fetchAll` has already run up to its first `await`, but it deletes its entry only after one,
    // so the entry is set first.
    downloads.set(tier, { ...parts, ended });
    changed();
    return ended;
  }

  const cancel = (tier: ModelTier) => downloads.get(tier)?.abort.abort();

  return {
    dirOf,
    installed,
    cancel,

    /** Over when the download has ended, well or not. Fails only when it could not begin. */
    async download(tier: ModelTier): Promise<void> {
      if (downloads.has(tier) || installed(tier)) return;
      if (isPublished(catalogue[tier])) await begin(tier);
      // Nothing comes down that can't be checked.
      else fail(tier, new Error(NOT_PUBLISHED));
    },

    async remove(tier: ModelTier): Promise<void> {
      cancel(tier);
      // Waits until the cancelled download has let go of its files, or it could still write into
      // the folder being deleted.
      await downloads.get(tier)?.ended;
      // A folder from the environment is left alone.
      if (!ownFolder(tier)) await rm(dirOf(tier), { recursive: true, force: true });
    },

    status(tier: ModelTier): Omit<ModelStatus, 'last'> {
      const entry = catalogue[tier];
      return {
        id: entry.id,
        bytes: sizeOfAll(entry),
        installed: installed(tier),
        downloading: downloads.get(tier)?.pace.now() ?? null,
        error: downloads.has(tier) ? null : (errors.get(tier) ?? null),
        gpu: entry.gpu,
        languages: entry.languages,
      };
    },
  };
}
