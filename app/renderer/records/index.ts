import type { MurvoBridge } from '../../shared/channels';
import { createAsking } from './asking';
import { createDictionary } from './dictionary';
import { createJournal, type JournalPorts } from './journal';
import { createNotes } from './notes';

export interface RecordsPorts {
  api: MurvoBridge;
  pins: JournalPorts['pins'];
}

export type Records = ReturnType<typeof createRecords>;

/** What the account keeps: one store for each thing, whoever shows it. */
export function createRecords({ api, pins }: RecordsPorts) {
  const { ask, accountLeft } = createAsking();
  return {
    accountLeft,
    dictionary: createDictionary(api),
    journal: createJournal({ api, ask, pins }),
    notes: createNotes({ api, ask }),
  };
}
