export interface Announcer<Args extends unknown[]> {
  tell(...args: Args): void;
  /** Gives back the function that ends it. */
  hear(listener: (...args: Args) => void): () => void;
}

/** A listener that fails keeps nobody else from hearing. */
export function createAnnouncer<Args extends unknown[] = []>(name: string): Announcer<Args> {
  const listeners = new Set<(...args: Args) => void>();
  return {
    tell(...args) {
      for (const listener of [...listeners]) {
        try {
          listener(...args);
        } catch (failure) {
          console.error(`${name}:`, failure);
        }
      }
    },
    hear(listener) {
      // Wrapped, so that the same function may listen twice and each ends its own.
      const own = (...args: Args) => listener(...args);
      listeners.add(own);
      return () => listeners.delete(own);
    },
  };
}
