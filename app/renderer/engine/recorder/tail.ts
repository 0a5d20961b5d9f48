export const STOP_TAIL_MS = 400;
export const STOP_TAIL_MAX_MS = 2500;
export const STOP_TAIL_MIN_MS = 80;
export const STOP_TAIL_TICK_MS = 20;
/** In the tail a live take hands its sound over this often. */
export const STOP_TAIL_SLICE_MS = 100;

/** While recording, the level is noted this often. */
export const LEVEL_MS = 33;
/** About 3 s of levels. */
const TAIL_FLOOR_SAMPLES = 90;
const TOO_FEW = 10;
const LEAST_VOICE = 0.03;

export type VoiceLevels = ReturnType<typeof createVoiceLevels>;

/** The levels of the running recording: what its own quiet is, and for how long the voice has not been above it. */
export function createVoiceLevels() {
  let levels: number[] = [];
  return {
    forget() {
      levels = [];
    },
    noteTailRms(rms: number) {
      levels.push(rms);
      if (levels.length > TAIL_FLOOR_SAMPLES) levels.shift();
    },
    tailVoiceThreshold(): number {
      if (levels.length < TOO_FEW) return LEAST_VOICE;
      const sorted = [...levels].sort((a, b) => a - b);
      const quietest = (share: number) => sorted[Math.floor(sorted.length * share)] ?? 0;
      const [fifth, twentieth] = [quietest(0.2), quietest(0.05)];
      // A room's noise is steady. Where it is not, somebody has spoken without a pause.
      return Math.max(LEAST_VOICE, 3 * (twentieth < fifth / 2 ? twentieth : fifth));
    },
    /** In milliseconds; 0 when there is too little to tell by. A busy computer measures less often, and between is no quiet. */
    quietBefore(threshold: number): number {
      if (levels.length < TOO_FEW) return 0;
      return (levels.length - 1 - levels.map((rms) => rms > threshold).lastIndexOf(true)) * LEVEL_MS;
    },
  };
}
