import type { Ear } from './hearing';

/** Hears at once, whatever was said, what it is told: tests can tell one dictation from the next. */
export const toldEar = (hear: () => string | Promise<string>): Ear => ({
  open: () => ({
    write() {},
    end: async () => ({ lines: [await hear()], seconds: 1 }),
    drop() {},
  }),
  warm() {},
  close() {},
});
