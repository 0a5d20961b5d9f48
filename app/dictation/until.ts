import { pause } from '../core/pause';

const ASK_EVERY_MS = 250;

/** For what is rarely waited for, and held by so much that nobody could tell when it ends. */
export async function until(holds: () => boolean, askEveryMs = ASK_EVERY_MS): Promise<void> {
  while (!holds()) await pause(askEveryMs);
}
