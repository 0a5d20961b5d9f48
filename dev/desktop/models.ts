import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ModelTier } from '../../app/shared/models';
import type { RunningService } from '../service/service';
import type { Murvo } from './murvo';

/** From its next start on the program knows small models alone, which say the same whatever they hear. */
export async function useScriptedModels(murvo: Murvo, service: RunningService): Promise<void> {
  const catalogue = path.join(murvo.data, 'catalogue.json');
  writeFileSync(catalogue, await (await fetch(`${service.url}/models/catalogue.json`)).text());
  murvo.environment.MURVO_MODEL_CATALOGUE = catalogue;
}

export async function fetchModel({ main }: Murvo, tier: ModelTier = 'fast'): Promise<void> {
  await main.evaluate(`murvo.localEarDownload("${tier}")`);
  await main.until(`murvo.localEarStatus().then(({ models }) => models.${tier}.installed)`);
}
