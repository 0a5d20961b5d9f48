import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** A native model, and the one thing that it does. */
export interface Held {
  /** It can do several at once: nobody waits for what was asked before. */
  isParallel?: boolean;
  work(question: Record<string, unknown>): unknown;
  release?(): unknown;
}

/** What has no release of its own is freed with its JavaScript object, which an idle process would keep for hours. */
function collectGarbage(): void {
  setFlagsFromString('--expose_gc');
  runInNewContext('gc')();
}

/**
 * The models that this process holds, by number. Most do one thing after another. Each is let go only behind the last: freed
 * while it works, it would take the process with it.
 */
export function createShelf() {
  const shelf = new Map<number, { model: Held; idle: Promise<unknown> }>();
  let last = 0;

  return {
    hold(model: Held): { handle: number } {
      last += 1;
      shelf.set(last, { model, idle: Promise.resolve() });
      return { handle: last };
    },

    use(question: Record<string, unknown>): Promise<unknown> {
      const place = shelf.get(Number(question.handle));
      if (!place) throw new Error('no such model here (it was let go)');
      const turn = place.model.isParallel ? Promise.resolve() : place.idle;
      const done = turn.then(() => place.model.work(question));
      // Without the answers: each would hold the one before, and a voice's are long.
      place.idle = Promise.allSettled([place.idle, done]).then(() => {});
      return done;
    },

    async release(handle: unknown): Promise<true> {
      let place = shelf.get(Number(handle));
      shelf.delete(Number(handle));
      await place?.idle;
      if (place?.model.release) await place.model.release();
      else {
        place = undefined;
        setImmediate(collectGarbage);
      }
      return true;
    },
  };
}
