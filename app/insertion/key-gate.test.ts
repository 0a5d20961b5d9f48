import { expect, it, vi } from 'vitest';
import { createKeyGate } from './key-gate';

it.each([true, false])('sends keys only to a screen that is open (locked: %s)', async (locked) => {
  const sendKeys = vi.fn(async () => ({ ok: true, method: 'xtest' }));
  const gate = createKeyGate({ looksLocked: async () => locked });
  expect([(await gate(sendKeys)).ok, sendKeys.mock.calls.length]).toEqual([!locked, locked ? 0 : 1]);
});
