import { expect, it, vi } from 'vitest';
import { createKeyGate } from './key-gate';

it.each([
  ['x11', { locked: false, active: false }, true],
  ['x11', { locked: true, active: true }, false],
  ['wayland', { locked: false, active: true }, true],
  ['wayland', { locked: false, active: false }, false],
])('on %s with %j keys are sent: %s', async (session, { locked, active }, areSent) => {
  const sendKeys = vi.fn(async () => ({ ok: true, method: 'xtest' }));
  const ownSession = { looksLocked: async () => locked, isActive: () => active };
  const gate = createKeyGate({ ownSession, sessionType: () => session });
  expect([(await gate(sendKeys)).ok, sendKeys.mock.calls.length]).toEqual([areSent, areSent ? 1 : 0]);
});
