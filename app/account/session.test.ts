import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { readLasting } from '../core/files';
import { createStore } from '../core/store';
import { createSession } from './session';

let folder: string;
let locked: boolean;
let address: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'murvo-session-'));
  [locked, address] = [false, 'http://ours'];
});
afterEach(() => rmSync(folder, { recursive: true }));

/** One run of the program. */
function run() {
  const logger = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const keyring = {
    available: () => !locked,
    encrypt: (text: string) => Buffer.from(text),
    decrypt: (bytes: Uint8Array) => Buffer.from(bytes).toString(),
  };
  const store = createStore({ logger, keyring, defaultShortcut: '' });
  store.init(folder);
  const session = createSession({ logger, store, service: () => address });
  session.checkKeyring();
  session.restore();
  return session;
}

it.each([
  ['brings back the sign-in of the last run', null, 'old@b.c'],
  ['keeps whoever has signed in meanwhile, and stores them', 'new@b.c', 'new@b.c'],
])('a keyring that is unlocked after the start %s', (_, meanwhile, expected) => {
  run().signIn(address, 'of the last run', 'old@b.c');

  locked = true;
  const session = run();
  expect([session.token(), session.securelyStored()]).toEqual([null, false]);
  if (meanwhile) session.signIn(address, 'of this run', meanwhile);

  locked = false;
  // What another run would find now: never the person whose place was taken.
  expect(run().email()).toBe(meanwhile ? null : 'old@b.c');
  session.keyringUnlocked();
  expect([session.email(), session.securelyStored()]).toEqual([expected, true]);
  expect(run().email()).toBe(expected);
});

describe('a token', () => {
  it('is given for no other address than that of its service, and found again there', () => {
    const session = run();
    session.signIn('http://ours', 'ours-1', 'ada@b.c');
    address = 'http://theirs';
    expect([session.token(), session.email(), run().token()]).toEqual([null, null, null]);
    session.signIn('http://theirs', 'theirs-1', 'bob@b.c');
    // An answer that was still under way when the address changed.
    session.keepRenewed('ours-2', 'ours-1');
    expect(session.token()).toBe('theirs-1');
    session.clear();
    expect([session.token(), run().token()]).toEqual([null, null]);
    address = 'http://ours';
    expect([session.token(), run().token()]).toEqual(['ours-2', 'ours-2']);
  });

  it('makes the same address at another service another account', () => {
    const session = run();
    session.signIn('http://ours', 'ours-1', 'ada@b.c');
    const ours = session.owner();
    address = 'http://theirs';
    expect(session.owner()).toBeNull();
    session.signIn('http://theirs', 'theirs-1', 'ada@b.c');
    expect(session.owner()).not.toBe(ours);
    address = 'http://ours';
    expect(session.owner()).toBe(ours);
  });

  it('is found by an older version, which knows one record: that of the address in force, or nobody', () => {
    const session = run();
    const stored = () => JSON.parse(Buffer.from(readLasting(path.join(folder, 'session.bin')), 'base64').toString());
    session.signIn('http://theirs', 'theirs-1', 'bob@b.c');
    expect(stored()).not.toHaveProperty('token');
    session.signIn('http://ours', 'ours-1', 'ada@b.c');
    expect(stored()).toMatchObject({ token: 'ours-1', email: 'ada@b.c' });
    address = 'http://theirs';
    run();
    expect(stored()).toMatchObject({ token: 'theirs-1', email: 'bob@b.c' });
  });

  it('of an older version, which named no service, is for the address in force', () => {
    const stored = Buffer.from(JSON.stringify({ token: 'old', email: 'ada@b.c' })).toString('base64');
    writeFileSync(path.join(folder, 'session.bin'), stored);
    expect(run().token()).toBe('old');
    address = 'http://theirs';
    expect(run().token()).toBeNull();
  });
});
