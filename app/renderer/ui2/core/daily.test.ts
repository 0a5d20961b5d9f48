import { afterEach, expect, it, vi } from 'vitest';
import { ask } from '../../kit/ask';
import { createTraits, type TraitsPorts } from '../../records/traits';
import { createBus } from '../events';
import type { U2 } from '../u2';
import { joinDaily } from './daily';

afterEach(() => void vi.useRealTimers());

it('counts anew for whoever comes back to the window on another day', async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 22) });
  const bus = createBus();
  const counts = [
    { goal: 5, today: 7 },
    { goal: 5, today: 0 },
  ];
  let look = (_isLookedAt: boolean) => {};
  const activity = {
    onChange(listener: typeof look) {
      look = listener;
    },
  };
  const api = { traitsDaily: async () => counts.shift() } as unknown as TraitsPorts['api'];
  const traits = createTraits({ api, ask, uiLang: () => 'en' });
  const u2 = { ...bus, engine: { activity, records: { traits } } };
  const { daily } = joinDaily(u2 as unknown as U2);
  const lookAgain = async () => {
    look(true);
    await vi.advanceTimersByTimeAsync(0);
    return daily();
  };

  bus.emit('active');
  expect(await lookAgain()).toMatchObject({ goal: 5, today: 5 });
  vi.setSystemTime(new Date(2026, 2, 2, 8));
  expect(await lookAgain()).toMatchObject({ goal: 5, today: 0 });
  // Once a day is enough.
  expect(await lookAgain()).toMatchObject({ goal: 5, today: 0 });
});
