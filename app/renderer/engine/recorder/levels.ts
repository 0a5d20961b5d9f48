import { LEVEL_MS, type VoiceLevels } from './tail';
import { barLevel, type VoiceMeter } from './voice-meter';

export interface LevelsPorts {
  meter: Pick<VoiceMeter, 'spectrum' | 'micRms'>;
  voice: Pick<VoiceLevels, 'noteTailRms'>;
  isRecording(): boolean;
  hudLevel(bars: number[]): void;
}

export type Levels = ReturnType<typeof createLevels>;

export const HUD_BARS = 24;

/** What the pill draws of the voice. By a timer: a window that nobody sees gets no frames, and is where most takes are made. */
export function createLevels(ports: LevelsPorts) {
  let hudLevelTimer: ReturnType<typeof setInterval> | undefined;

  function pushHudLevel() {
    if (!ports.isRecording()) return;
    const spectrum = ports.meter.spectrum();
    if (!spectrum) return;
    ports.voice.noteTailRms(ports.meter.micRms());
    ports.hudLevel(Array.from({ length: HUD_BARS }, (_, index) => barLevel(spectrum, index, HUD_BARS)));
  }

  const stopHudLevels = () => clearInterval(hudLevelTimer);
  return {
    startHudLevels() {
      stopHudLevels();
      hudLevelTimer = setInterval(pushHudLevel, LEVEL_MS);
    },
    stopHudLevels,
  };
}
