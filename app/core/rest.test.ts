import { expect, it, vi } from 'vitest';
import { createRest } from './rest';

it('tidies once things are at rest, never while somebody speaks', () => {
  vi.useFakeTimers();
  const tidy = vi.fn();
  let isBusy = false;
  const tidyAtRest = createRest({ isBusy: () => isBusy, tidy });
  tidyAtRest();
  vi.advanceTimersByTime(9000);
  tidyAtRest();
  isBusy = true;
  vi.advanceTimersByTime(60_000);
  expect(tidy).not.toHaveBeenCalled();
  isBusy = false;
  vi.advanceTimersByTime(60_000);
  expect(tidy).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
