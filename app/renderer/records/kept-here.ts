export interface KeptHerePorts {
  /** Whose it is. */
  email(): string;
  storage: Pick<Storage, 'getItem' | 'setItem'>;
}

/** A value of the signed-in account that stays on this computer, for the next run too. */
export function createKeptHere<Value>(name: string, first: Value, { email, storage }: KeptHerePorts) {
  const key = () => `murvo.${name}.v1:${email()}`;
  return {
    read(): Value {
      try {
        return JSON.parse(storage.getItem(key()) ?? '') ?? first;
      } catch {
        return first;
      }
    },
    write(value: Value) {
      try {
        storage.setItem(key(), JSON.stringify(value));
      } catch {
        // No room: it is only missed after a quit.
      }
    },
  };
}

/** Whoever deletes their account leaves nothing here. */
export function forgetKept(email: string, storage: Storage): void {
  for (const key of Object.keys(storage)) if (key.endsWith(`.v1:${email}`)) storage.removeItem(key);
}
