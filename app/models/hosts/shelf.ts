import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** A native model, and the one thing that it does. */
export interface Held {
  work(question: Record<string, unknown>): unknown;
  release?(): unknown;
}

/** What has no release of its own is freed with its JavaScript object, which an idle process would keep for hours. */
function collectGarbage(): void {
  setFlagsFromString('--expose_gc');
  runInNewContext('gc')();
}

/**
 * The models that this process holds, by number. Each does one thing after another, and is let go only behind the last:
 * freed while it works, it would take the process with it.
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
      const done = place.idle.then(() => place.model.work(question));
      place.idle = done.catch(() => {});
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
