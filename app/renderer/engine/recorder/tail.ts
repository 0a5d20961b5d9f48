export const STOP_TAIL_MS = 400;
export const STOP_TAIL_MAX_MS = 2500;
export const STOP_TAIL_MIN_MS = 80;
export const STOP_TAIL_TICK_MS = 20;
/** In the tail a live take hands its sound over this often. */
export const STOP_TAIL_SLICE_MS = 100;

/** About 3 s of levels. */
const TAIL_FLOOR_SAMPLES = 90;
const TOO_FEW = 10;
const LEAST_VOICE = 0.03;

export type VoiceLevels = ReturnType<typeof createVoiceLevels>;

/** The levels of the running recording: what its own quiet is, and when the voice was last above it. */
export function createVoiceLevels() {
  let levels: { rms: number; at: number }[] = [];
  return {
    forget() {
      levels = [];
    },
    noteTailRms(rms: number, at: number) {
      levels.push({ rms, at });
      if (levels.length > TAIL_FLOOR_SAMPLES) levels.shift();
    },
    tailVoiceThreshold(): number {
      if (levels.length < TOO_FEW) return LEAST_VOICE;
      const sorted = levels.map(({ rms }) => rms).sort((a, b) => a - b);
      return Math.max(LEAST_VOICE, 3 * (sorted[Math.floor(sorted.length * 0.2)] ?? 0));
    },
    /** None when there is too little to tell by. */
    lastVoiceBefore(threshold: number): number | null {
      const oldest = levels[0];
      if (!oldest || levels.length < TOO_FEW) return null;
      return [...levels].reverse().find(({ rms }) => rms > threshold)?.at ?? oldest.at - 1;
    },
  };
}
