import { expect, it, vi } from 'vitest';
import { pause } from '../core/pause';
import { createKeyGate } from './key-gate';

it('sends keys only to a screen that is open, and tells those on the way of a lock that nobody else tells of', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearInterval'] });
  let isLocked = false;
  const gate = createKeyGate({ isLocked: () => false, looksLocked: async () => isLocked });
  const type = vi.fn(async () => {
    while (!gate.isShut()) await pause(10);
    return { ok: false, method: 'xtest-type' };
  });
  const typed = gate.pass(type);
  await vi.advanceTimersByTimeAsync(1000);
  isLocked = true;
  await vi.advanceTimersByTimeAsync(300);
  expect(await typed).toMatchObject({ method: 'xtest-type' });
  expect(await gate.pass(type)).toMatchObject({ ok: false, method: 'none' });
  expect([type.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);
  vi.useRealTimers();
});
