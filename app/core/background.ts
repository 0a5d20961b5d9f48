import { reasonOf } from './errors';
import type { Logger } from './logger';

/** Starts work that nobody waits for. A rejection that nobody handles would end the program. */
export type Background = (what: string, work: () => unknown) => void;

export function createBackground(logger: Pick<Logger, 'warn'>): Background {
  return (what, work) => {
    const failed = (failure: unknown) => logger.warn(`${what}: ${reasonOf(failure)}`);
    try {
      Promise.resolve(work()).catch(failed);
    } catch (failure) {
      failed(failure);
    }
  };
}

/** For work whose failure changes nothing and comes round again by itself. */
export const quietly = (work: () => unknown): void => createBackground({ warn() {} })('', work);
