import { expect, it, vi } from 'vitest';
import { createJournal } from './journal';

it('reads the dictations when the service is back, and not again once they are there', async () => {
  const entry = { id: '7', final_text: 'Go forward.' };
  let isAway = true;
  const history = vi.fn(async () => (isAway ? { ok: false } : { ok: true, items: [entry] }));
  const journal = createJournal({ history } as unknown as Parameters<typeof createJournal>[0]);

  await journal.loadOnce();
  expect(journal.items()).toEqual([]);

  isAway = false;
  await journal.loadOnce();
  expect(journal.items()).toEqual([entry]);

  // What was dictated since is newer than a list that is only told again.
  await journal.loadOnce();
  expect(history).toHaveBeenCalledTimes(2);
});
