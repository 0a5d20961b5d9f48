import type { PendingStore } from './pending';

export type Kept = ReturnType<typeof createKept>;

/**
 * The recordings on disk that this run has to do with, and the dictations that wait for the service. `owner` tells who
 * is signed in.
 */
export function createKept(pendingStore: PendingStore, owner: () => string | null) {
  /** On their way at this moment. */
  const keptInFlight = new Set<string>();
  let forRetry: { id: string; owner: string | null } | null = null;
  /** Another one has taken Retry from them. */
  const passedOver = new Set<string>();
  const reachableWaiters = new Set<() => void>();

  return {
    pendingStore,
    keptInFlight,
    /** The last recording of this run that did not get through: the pill's Retry sends it, and it goes first. */
    keptForRetry: () => (forRetry?.owner === owner() ? (forRetry?.id ?? null) : null),
    waitsForRetry: (id: string) => forRetry?.id === id,
    setKeptForRetry(id: string, of: string | null) {
      if (forRetry && forRetry.id !== id) passedOver.add(forRetry.id);
      forRetry = { id, owner: of };
    },
    clearKeptForRetry() {
      forRetry = null;
    },
    passedOver,

    /** A pause that ends as soon as the service is back. */
    sleepUntilReachable: (ms: number): Promise<void> =>
      new Promise((resolve) => {
        const wake = () => {
          clearTimeout(timer);
          reachableWaiters.delete(wake);
          resolve();
        };
        const timer = setTimeout(wake, ms);
        reachableWaiters.add(wake);
      }),
    wakeReachableWaiters() {
      for (const wake of [...reachableWaiters]) wake();
    },
  };
}
