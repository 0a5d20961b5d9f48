import type { HistoryEntry } from '../../../shared/journal';
import { ask } from '../../kit/ask';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** The newest dictations, the last one first; empty until they were read. */
    history(): readonly HistoryEntry[];
    setHistory(items: readonly HistoryEntry[]): void;
    /** When they were read; 0 for never. */
    historyAt(): number;
    /** Reads them unless they are there. */
    loadHistory(): Promise<void>;
  }
}

export const joinJournal: Join<'history' | 'setHistory' | 'historyAt' | 'loadHistory'> = ({ api, emit, on }) => {
  let items: readonly HistoryEntry[] = [];
  let readAt = 0;

  function setHistory(next: readonly HistoryEntry[]) {
    items = next;
    readAt = Date.now();
    emit('history');
  }

  async function loadHistory() {
    if (items.length > 0) return emit('history');
    const answer = await ask(() => api.history());
    // Somebody else may have read them meanwhile.
    if (answer?.items?.length && items.length === 0) setHistory(answer.items);
  }

  on('active', loadHistory);
  // A start without the service finds nothing.
  on('offline', (yes) => void (yes || loadHistory()));
  return { history: () => items, historyAt: () => readAt, setHistory, loadHistory };
};
