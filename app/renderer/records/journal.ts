import type { MurvoBridge } from '../../shared/channels';
import type { HistoryEntry } from '../../shared/journal';
import { createAnnouncer } from '../kit/announcer';
import { ask } from '../kit/ask';

export type Journal = ReturnType<typeof createJournal>;

/** The newest dictations, the last one first. */
export function createJournal(api: Pick<MurvoBridge, 'history'>) {
  let items: readonly HistoryEntry[] = [];
  let readAt = 0;
  const changed = createAnnouncer('journal');

  function setItems(next: readonly HistoryEntry[]) {
    items = next;
    readAt = Date.now();
    changed.tell();
  }

  return {
    items: () => items,
    /** When they were read; 0 for never. */
    readAt: () => readAt,
    onChange: changed.hear,
    setItems,
    /** Reads them unless they are there. */
    async loadOnce(): Promise<void> {
      if (items.length > 0) return;
      const answer = await ask(() => api.history());
      // Somebody else may have read them meanwhile.
      if (answer?.items?.length && items.length === 0) setItems(answer.items);
    },
  };
}
