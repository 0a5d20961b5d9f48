/*
 * Weighs the array buffers left after 200 long answers of one model that stays held. An empty
 * model is let go before each reading, since only a release makes the shelf collect garbage.
 */
import { expect, it, vi } from 'vitest';
import { createShelf } from './shelf';

it('keeps nothing of what a model has answered, however long it is held', async () => {
  const shelf = createShelf();
  const { handle } = shelf.hold({ work: () => new Float32Array(66_000) });
  const held = async () => {
    await shelf.release(shelf.hold({ work() {} }).handle);
    // It has the garbage collected a moment later.
    await new Promise((resolve) => setTimeout(resolve, 20));
    return process.memoryUsage().arrayBuffers;
  };
  const before = await held();
  for (let line = 0; line < 200; line++) await shelf.use({ handle });
  // Kept answers would be about 52.8 MB: 200 times 66,000 samples of 4 bytes.
  await vi.waitFor(async () => expect((await held()) - before).toBeLessThan(5_000_000));
});
