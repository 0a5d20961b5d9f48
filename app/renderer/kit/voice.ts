const SAMPLES = 16;
/** From the ribbon's middle to either end. */
const ACROSS = 9;
const STEP_MS = 50;

export type Voice = ReturnType<typeof createVoice>;

/** The last sounds, the newest first. In the ribbon they travel from the middle to both ends. */
export function createVoice() {
  const samples = new Array<number>(SAMPLES).fill(0);
  let pushedAt = 0;

  return {
    push(now: number, level: number): void {
      const late = now - pushedAt - STEP_MS;
      if (late < 0) return;
      samples.pop();
      samples.unshift(level);
      // On a beat of their own: on that of the frames they would halt before each push.
      pushedAt = late < STEP_MS ? now - late : now;
    },
    clear(): void {
      samples.fill(0);
    },
    /** The share of the step already gone, by which the samples glide on between two pushes. */
    drift: (now: number) => Math.min(1, Math.max(0, (now - pushedAt) / STEP_MS)),
    /** `place` runs from 0 to 1 along the ribbon. */
    at(place: number, drift: number): number {
      const age = Math.abs(place - 0.5) * 2 * ACROSS - drift;
      if (age <= 0) return samples[0] ?? 0;
      const index = Math.min(SAMPLES - 2, Math.floor(age));
      const newer = samples[index] ?? 0;
      const older = samples[index + 1] ?? 0;
      return newer + ((older - newer) * (1 - Math.cos((age - index) * Math.PI))) / 2;
    },
  };
}
