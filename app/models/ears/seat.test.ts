/*
 * Drives the seat with fake timers and small models that write down their own fate: `+a` is a
 * load, `a` a finished piece of work, `-a` a release. The order of that list is what the tests
 * compare.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createSeat } from './seat';

const IDLE_MS = 1000;

/** Models by name, and what happened to them. */
function createSeats() {
  const happened: string[] = [];
  // A name in here makes `isThere` answer false until the model is loaded again.
  const dead = new Set<string>();
  const seat = createSeat({
    async load(name: string) {
      if (name === 'broken') throw new Error('damaged');
      happened.push(`+${name}`);
      dead.delete(name);
      return { name, isThere: () => !dead.has(name), release: async () => void happened.push(`-${name}`) };
    },
    idleMs: IDLE_MS,
    changed() {},
  });
  const work = (name: string, ms: number) =>
    seat.use(name, async (model) => {
      await new Promise((done) => setTimeout(done, ms));
      happened.push(model.name);
    });
  return { seat, happened, dead, work };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('lets a model go only when nobody has needed it for a while', async () => {
  const { seat, happened, work } = createSeats();
  void work('a', 5 * IDLE_MS);
  void work('a', IDLE_MS);
  // Both pieces start together and end at 1 and 5 idle times. The idle clock starts with the later
  // end, so the model is there at 5.9 and gone at 6.1.
  await vi.advanceTimersByTimeAsync(5.9 * IDLE_MS);
  expect([happened, seat.loaded()]).toEqual([['+a', 'a', 'a'], 'a']);
  await vi.advanceTimersByTimeAsync(0.2 * IDLE_MS);
  expect([happened.at(-1), seat.loaded()]).toEqual(['-a', null]);
});

it('never holds two, and frees none that works', async () => {
  const { seat, happened, work } = createSeats();
  void work('a', 50);
  void work('b', 10);
  // By now the seat belongs to `b`, so this `a` is a second load behind it, not a return to the
  // first.
  void work('a', 10);
  const left = seat.release();
  void work('c', 10);
  await vi.advanceTimersByTimeAsync(100);
  await left;
  expect(happened).toEqual(['+a', 'a', '-a', '+b', 'b', '-b', '+a', 'a', '-a', '+c', 'c']);
});

it('loads again what has failed or died', async () => {
  const { seat, happened, dead, work } = createSeats();
  await expect(work('broken', 1)).rejects.toThrow('damaged');
  expect([seat.next(), seat.isLoading()]).toEqual([null, false]);
  for (const _ of ['first', 'second']) {
    void work('a', 1);
    await vi.advanceTimersByTimeAsync(10);
    dead.add('a');
    expect(seat.loaded()).toBeNull();
  }
  // There is no `-a`: a model whose process has ended is not released before the next load.
  expect(happened).toEqual(['+a', 'a', '+a', 'a']);
});
