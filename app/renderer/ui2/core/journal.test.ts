import { expect, it, vi } from 'vitest';
import { createBus } from '../events';
import type { U2 } from '../u2';
import { joinJournal } from './journal';

it('reads the dictations when the service is back, if there were none to read before', async () => {
  const bus = createBus();
  const entry = { id: '7', final_text: 'Go forward.' };
  let isAway = true;
  const api = { history: async () => (isAway ? { ok: false } : { ok: true, items: [entry] }) };
  const journal = joinJournal({ ...bus, api } as unknown as U2);

  bus.emit('active');
  await journal.loadHistory();
  expect(journal.history()).toEqual([]);

  isAway = false;
  const read = new Promise<void>((resolve) => bus.on('history', resolve));
  bus.emit('offline', false);
  await read;
  expect(journal.history()).toEqual([entry]);

  // What was dictated since is newer than a list that is only told again.
  const readAt = journal.historyAt();
  vi.useFakeTimers({ now: readAt + 5000 });
  bus.emit('offline', false);
  expect(journal.historyAt()).toBe(readAt);
  vi.useRealTimers();
});
