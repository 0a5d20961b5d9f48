import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { createStore } from '../core/store';
import { createSession } from './session';

it.each([
  ['brings back the sign-in of the last run', null, 'old@b.c'],
  ['keeps whoever has signed in meanwhile, and stores them', 'new@b.c', 'new@b.c'],
])('a keyring that is unlocked after the start %s', (_, meanwhile, expected) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'murvo-session-'));
  const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  let locked = false;
  const keyring = {
    available: () => !locked,
    encrypt: (text: string) => Buffer.from(text),
    decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
  };
  const store = createStore({ logger, keyring, defaultShortcut: '' });
  store.init(folder);
  store.saveSession('of the last run', 'old@b.c');

  locked = true;
  const session = createSession({ logger, store });
  session.checkKeyring();
  session.restore();
  expect([session.token(), session.securelyStored()]).toEqual([null, false]);
  if (meanwhile) session.signIn('of this run', meanwhile);

  locked = false;
  // What another run would find now: never the person whose place was taken.
  expect(store.loadSession()?.email).toBe(meanwhile ? undefined : 'old@b.c');
  session.keyringUnlocked();
  expect([session.email(), session.securelyStored()]).toEqual([expected, true]);
  expect(store.loadSession()?.email).toBe(expected);
  rmSync(folder, { recursive: true });
});
