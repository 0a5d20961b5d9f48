import { readdirSync, rmSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import type { Logger } from '../../core/logger';
import { NOT_PUBLISHED } from '../../shared/models';
import type { Voice, VoiceStatus, VoicesStatus } from '..';
import { fetchOne, WrongContent } from '../downloads/fetch-one';
import { createPace } from '../downloads/pace';
import type { ModelHost } from '../hosts/model-host';
import { archiveOf, langOf, type VoiceCatalogue, type VoiceEntry } from './catalogue';
import { installVoice } from './install';
import { createSpeaker } from './speaker';
import { voiceFiles } from './voice-files';

export interface VoicePorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  catalogue: VoiceCatalogue;
  /** Where the voices lie. */
  folder: string;
  host: Pick<ModelHost, 'speech' | 'onExit'>;
}

interface Download {
  pace: ReturnType<typeof createPace>;
  abort: AbortController;
}

const ARCHIVE = 'voice.tar.bz2';
const NOT_EXPECTED = 'the archive is not the one expected (checksum)';
/** Of a folder in which a voice is being made ready. */
const UNFINISHED = '.part';

const isPublished = ({ base }: VoiceCatalogue, { sha256 }: VoiceEntry) => base !== '' && /^[0-9a-f]{64}$/.test(sha256);

/** The program has ended in the middle of a download. */
function clearUnfinished(folder: string): void {
  for (const name of readdirSync(folder)) {
    if (name.endsWith(UNFINISHED)) rmSync(path.join(folder, name), { recursive: true, force: true });
  }
}

/** A voice of this computer's own for each of many languages. */
export function createVoice({ logger, catalogue, folder, host }: VoicePorts): Voice {
  const developed = process.env.MURVO_VOICES_DIR;
  const files = voiceFiles(developed || folder, Boolean(developed));
  const downloads = new Map<string, Download>();
  const errors = new Map<string, string>();
  const listeners = new Set<(status: VoicesStatus) => void>();

  if (!developed) quietly(() => clearUnfinished(folder));

  function entryOf(code: string): [string, VoiceEntry] | null {
    const language = langOf(code, catalogue);
    const entry = catalogue.voices[language];
    return entry ? [language, entry] : null;
  }
  const speaker = createSpeaker({ logger, entryOf, files, host });

  const statusOf = (language: string, entry: VoiceEntry): VoiceStatus => ({
    id: entry.id,
    installed: files.installed(entry),
    bytes: entry.bytes,
    downloading: downloads.get(language)?.pace.now() ?? null,
    error: downloads.has(language) ? null : (errors.get(language) ?? null),
  });
  const status = (): VoicesStatus => ({
    voices: Object.fromEntries(
      Object.entries(catalogue.voices).map(([language, entry]) => [language, statusOf(language, entry)]),
    ),
    espeak: speaker.espeak(),
  });

  function changed(): void {
    if (listeners.size === 0) return;
    const now = status();
    for (const listener of [...listeners]) quietly(() => listener(now));
  }

  async function bring(language: string, entry: VoiceEntry, { pace, abort }: Download): Promise<void> {
    const target = files.dirOf(entry);
    const work = target + UNFINISHED;
    const { signal } = abort;
    try {
      if (!isPublished(catalogue, entry)) throw new Error(NOT_PUBLISHED);
      await mkdir(work, { recursive: true });
      await fetchOne(
        { ...entry, name: ARCHIVE },
        {
          address: `${catalogue.base}${archiveOf(entry)}.tar.bz2`,
          folder: work,
          signal,
          progress: pace.arrived,
          log: (line) => logger.info(`local voice: ${line}`),
        },
      );
      await installVoice(entry, language, { archive: path.join(work, ARCHIVE), work, folder: target, signal });
      logger.info(`local voice: ${entry.id} downloaded and verified`);
    } catch (failure) {
      if (signal.aborted) return;
      const why = failure instanceof WrongContent ? NOT_EXPECTED : reasonOf(failure);
      errors.set(language, why);
      logger.warn(`local voice: ${entry.id} download failed: ${why}`);
    } finally {
      await rm(work, { recursive: true, force: true }).catch(() => {});
    }
  }

  return {
    status,
    langOf: (code) => langOf(code, catalogue),
    has: (code) => entryOf(code) !== null,
    installed(code) {
      const found = entryOf(code);
      return found !== null && files.installed(found[1]);
    },

    async download(code) {
      const [language, entry] = entryOf(code) ?? [];
      if (!language || !entry || developed || downloads.has(language) || files.installed(entry)) return status();
      const download = { pace: createPace(entry.bytes, changed), abort: new AbortController() };
      downloads.set(language, download);
      errors.delete(language);
      changed();
      await bring(language, entry, download);
      downloads.delete(language);
      changed();
      return status();
    },
    cancel: (code) => downloads.get(langOf(code, catalogue))?.abort.abort(),

    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    synth: speaker.synth,
    warm: speaker.warm,
    espeakOk: speaker.espeakOk,
  };
}
