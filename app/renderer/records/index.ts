import type { MurvoBridge } from '../../shared/channels';
import { createDictionary } from './dictionary';
import { createJournal } from './journal';

export type Records = ReturnType<typeof createRecords>;

/** What the account keeps: one store for each thing, whoever shows it. */
export const createRecords = (api: MurvoBridge) => ({
  dictionary: createDictionary(api),
  journal: createJournal(api),
});
