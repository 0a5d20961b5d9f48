/** Mono samples a second, of all that a model hears. */
export const RATE = 16_000;
