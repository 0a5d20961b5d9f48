import { afterEach, expect, it, vi } from 'vitest';
import type { U2 } from '../u2';
import { joinWaits } from './waits';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('remembers the cloud’s time, and neither that of this computer nor that of typed words', () => {
  vi.useFakeTimers();
  const stored = new Map([['murvo.cloudMs', '900']]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  const { cloudMs, wait } = joinWaits({} as U2);
  const take = (ms: number, ear: 'cloud' | 'local') => {
    wait.begin();
    vi.advanceTimersByTime(ms);
    wait.end(ear);
    return [wait.ms(), cloudMs()];
  };
  expect(take(400, 'local')).toEqual([400, 900]);
  wait.typedNext();
  expect(take(700, 'cloud')).toEqual([700, 900]);
  expect(take(1200, 'cloud')).toEqual([1200, 1200]);
  expect(stored.get('murvo.cloudMs')).toBe('1200');
});
