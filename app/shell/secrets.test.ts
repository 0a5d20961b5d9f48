import { expect, it, vi } from 'vitest';
import { createSecrets, type KeyringEntry } from './secrets';

function keyring(): KeyringEntry {
  let kept: string | undefined;
  return {
    getPassword: async () => kept,
    setPassword: async (password) => {
      kept = password;
    },
  };
}

it('reads in the next run what it encrypted in this one, and nothing that was changed', async () => {
  const ring = keyring();
  const first = createSecrets(async () => ring);
  await first.open();
  const bytes = first.encrypt('tökén');
  const next = createSecrets(async () => ring);
  await next.open();
  expect(next.decrypt(bytes)).toBe('tökén');
  const changed = Uint8Array.from(bytes, (byte, at) => (at === bytes.length - 1 ? byte ^ 1 : byte));
  expect(() => next.decrypt(changed)).toThrow();
});

it.each<[string, () => Promise<KeyringEntry>]>([
  ['is none', () => Promise.reject(new Error('NoStorageAccess'))],
  ['keeps nothing', async () => ({ getPassword: async () => null, setPassword: async () => {} })],
])('encrypts nothing when the keyring %s', async (_, open) => {
  const secrets = createSecrets(open);
  await secrets.open();
  expect(secrets.canEncrypt()).toBe(false);
  expect(() => secrets.encrypt('token')).toThrow('no keyring');
});

it('lets the program start while the keyring waits for its password, and tells when it is unlocked', async () => {
  vi.useFakeTimers();
  let unlock = () => {};
  const locked = new Promise<void>((resolve) => {
    unlock = resolve;
  });
  const secrets = createSecrets(() => locked.then(keyring));
  const unlocked = vi.fn();
  secrets.onUnlockedLate(unlocked);
  const opened = secrets.open();
  await vi.advanceTimersByTimeAsync(6000);
  await opened;
  expect(secrets.canEncrypt()).toBe(false);
  unlock();
  await vi.waitFor(() => expect(unlocked).toHaveBeenCalledOnce());
  expect(secrets.canEncrypt()).toBe(true);
  vi.useRealTimers();
});
