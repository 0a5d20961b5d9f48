import { type KeyCombination, parseAccelerator } from './accelerators';
import type { Asks } from './asks';
import type { GlobalShortcuts } from './contract';
import type { Host } from './host';

interface Registered {
  id: number;
  keys: KeyCombination;
  action: () => void;
}

export function createShortcuts(host: Host, asks: Asks): GlobalShortcuts & { renew(): void } {
  const registered = new Map<string, Registered>();
  let last = 0;
  let presses = 0;

  host.on('shortcut', ({ shortcut }) => {
    presses += 1;
    for (const { id, action } of registered.values()) {
      if (id === shortcut) {
        action();
        return;
      }
    }
  });

  const nameOf = ({ symbol, modifiers }: KeyCombination) => `${modifiers}:${symbol}`;
  // With the host gone, the next one asks again; until then nobody else is known to hold the key.
  const grab = ({ id, keys }: Registered) => asks.ask({ ask: 'grab', shortcut: id, ...keys })?.ok !== false;
  const release = ({ id }: Registered) => asks.ask({ ask: 'release', shortcut: id });

  return {
    register(accelerator, action) {
      const keys = parseAccelerator(accelerator);
      const known = registered.get(nameOf(keys));
      if (known) {
        known.action = action;
        return true;
      }
      last += 1;
      const made = { id: last, keys, action };
      if (!grab(made)) return false;
      registered.set(nameOf(keys), made);
      return true;
    },
    unregister(accelerator) {
      const name = nameOf(parseAccelerator(accelerator));
      const known = registered.get(name);
      if (!known) return;
      registered.delete(name);
      release(known);
    },
    unregisterAll() {
      for (const known of registered.values()) release(known);
      registered.clear();
    },
    isRegistered: (accelerator) => registered.has(nameOf(parseAccelerator(accelerator))),
    presses: () => presses,
    /** For a host that has just come up. */
    renew() {
      for (const [name, known] of registered) {
        if (!grab(known)) registered.delete(name);
      }
    },
  };
}
