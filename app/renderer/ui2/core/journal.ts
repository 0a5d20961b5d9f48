import type { Join } from '../u2';

/** The home and the journal open with what is there already. */
export const joinJournal: Join = ({ engine, on }) => {
  const { loadOnce } = engine.records.journal;
  on('active', loadOnce);
  // A start without the service finds nothing.
  on('offline', (yes) => void (yes || loadOnce()));
  return {};
};
