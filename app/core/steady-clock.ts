/** Whole milliseconds for spans between parts of the program. Nobody can set this clock, and all processes share it. */
export const steadyNow = (): number => Number(process.hrtime.bigint() / 1_000_000n);
