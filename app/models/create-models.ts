/*
 * Puts the local ear, the translator and the voice together from a few ports and returns them as
 * functions, so building waits until one is called. The translator is handed the ear itself, so
 * asking for it asks for the ear too.
 */
import path from 'node:path';
import type { Logger } from '../core/logger';
import { once } from '../core/once';
import type { PlatformAdapter } from '../platform/contract';
import type { EarStatus } from '../shared/models';
import type { LocalModels } from '.';
import { readCatalogue } from './catalogue';
import { createGpuFree } from './gpu-free';
import { createModelHost } from './hosts/model-host';
import { createLocalEar } from './local-ear';
import { createTranslator } from './translator/translator';
import { readVoiceCatalogue } from './voices/catalogue';
import { createVoice } from './voices/voice';

export interface ModelsPorts {
  logger: Logger;
  userData: string;
  /** The built scripts of the helper processes. */
  hosts: string;
  platform: Pick<PlatformAdapter, 'run'>;
  /**
   * Attached right after the ear is made, so nothing is reported before the ear has been asked
   * for.
   */
  earChanged(status: EarStatus): void;
}

/** What this computer hears, translates and speaks with. Nobody pays for what is never asked for. */
export function createModels({ logger, userData, hosts, platform, earChanged }: ModelsPorts): LocalModels {
  const script = path.join(hosts, 'model-host.js');
  // Taken off its object, so `run` must work without `this`.
  const { run } = platform;
  const { freeVram, freeVramNow } = createGpuFree(run);

  const ear = once(() => {
    const made = createLocalEar({ catalogue: readCatalogue(), userData, logger, script, run });
    made.onChange(earChanged);
    return made;
  });
  const translator = once(() =>
    createTranslator({
      logger,
      ear: ear(),
      host: createModelHost({ name: 'translator', script, log: logger.info }),
      freeVramNow,
    }),
  );
  // The voices share the `models` folder with the model folders, which are named by id, so no
  // model may have the id `voices`.
  const voice = once(() =>
    createVoice({
      logger,
      catalogue: readVoiceCatalogue(),
      folder: path.join(userData, 'models/voices'),
      host: createModelHost({ name: 'voice', script, log: logger.info, isUrgent: true }),
    }),
  );
  return { ear, translator, voice, freeVram };
}
