import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { Secrets } from './contract';

/** The part of the keyring library that is used here. */
export interface KeyringEntry {
  getPassword(): Promise<string | undefined | null>;
  setPassword(password: string): Promise<void>;
}

const CIPHER = 'aes-256-gcm';
const FORM = 1;
const NONCE = 12;
const TAG = 16;
const KEY = 32;
/** A locked keyring asks the person for its password, and one that hangs never answers. */
const ANSWER_WITHIN_MS = 5000;

async function findKey(entry: KeyringEntry): Promise<Buffer> {
  const known = Buffer.from((await entry.getPassword()) ?? '', 'base64');
  if (known.length === KEY) return known;
  const made = randomBytes(KEY);
  await entry.setPassword(made.toString('base64'));
  // A missing keyring looks like an empty one until something is to be kept.
  if ((await entry.getPassword()) !== made.toString('base64')) throw new Error('the keyring kept nothing');
  return made;
}

const needKey = (key: Buffer | null): Buffer => {
  if (!key) throw new Error('no keyring is available');
  return key;
};

/** The keyring is asked once, before anything can be encrypted; from then on the key is at hand. */
export function createSecrets(openEntry: () => Promise<KeyringEntry>) {
  let key: Buffer | null = null;
  let isLate = false;
  let unlockedLate = () => {};

  return {
    async open(): Promise<void> {
      const found = openEntry()
        .then(findKey)
        .then((made) => {
          key = made;
          if (isLate) unlockedLate();
        })
        .catch(() => {});
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<void>((resolve) => {
        timer = setTimeout(() => {
          isLate = true;
          resolve();
        }, ANSWER_WITHIN_MS);
      });
      await Promise.race([found, late]);
      clearTimeout(timer);
    },
    onUnlockedLate(listener) {
      unlockedLate = listener;
    },
    canEncrypt: () => key !== null,
    encrypt(text) {
      const nonce = randomBytes(NONCE);
      const cipher = createCipheriv(CIPHER, needKey(key), nonce);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.from([FORM]), nonce, cipher.getAuthTag(), body]);
    },
    decrypt(bytes) {
      const all = Buffer.from(bytes);
      if (all[0] !== FORM || all.length < 1 + NONCE + TAG) throw new Error('these bytes were not encrypted here');
      const decipher = createDecipheriv(CIPHER, needKey(key), all.subarray(1, 1 + NONCE));
      decipher.setAuthTag(all.subarray(1 + NONCE, 1 + NONCE + TAG));
      return Buffer.concat([decipher.update(all.subarray(1 + NONCE + TAG)), decipher.final()]).toString('utf8');
    },
  } satisfies Secrets & { open(): Promise<void> };
}
