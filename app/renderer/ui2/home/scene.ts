import { createVoice } from '../../kit/voice';

export type StageMode = 'idle' | 'live' | 'work' | 'res';

/** What the drawing follows. */
export interface Show {
  mode: StageMode;
  /** The composer is open. */
  typing: boolean;
  /** A letter was typed a moment ago. */
  stirred: boolean;
  /** The person wants less motion: only light and colour change. */
  calm: boolean;
}

type Light = 'energy' | 'ribbon' | 'halo' | 'lantern' | 'sparks' | 'ground';

/** How much of the way to its target each light covers in a 60th of a second. */
const EASE: Record<Light, number> = {
  energy: 0.06,
  ribbon: 0.08,
  halo: 0.05,
  lantern: 0.07,
  sparks: 0.05,
  ground: 0.08,
};
const LIGHTS = Object.keys(EASE) as Light[];
const SETTLED = 0.004;
const MOST_STEP_S = 0.05;

/** While somebody speaks the ribbon leads; behind a text there is hardly any light. */
const GROUND: Record<StageMode, number> = { idle: 0.62, live: 0.46, work: 0.62, res: 0.11 };

const targets = ({ mode, typing, stirred }: Omit<Show, 'calm'>): Record<Light, number> => {
  const lantern = typing && mode === 'idle' ? 1 : 0;
  return {
    energy: mode === 'live' ? 1 : mode === 'work' ? 0.3 : 0,
    ribbon: mode === 'live' ? 1 : 0,
    halo: mode === 'work' ? 1 : 0,
    lantern,
    sparks: stirred ? lantern : 0,
    ground: GROUND[mode],
  };
};

const clamp = (value: number) => Math.min(1, Math.max(0, value));

/**
 * The state of the stage's lights. They depend on the time that has passed, never on the number of frames.
 * `isGroundStill`: behind the ribbon, which moves enough.
 */
export function createScene({ isGroundStill = false } = {}) {
  const voice = createVoice();
  const lights: Record<Light, number> = targets({ mode: 'idle', typing: false, stirred: false });
  let time = 0;
  let level = 0;
  let smoothed = 0;
  /** Runs faster while the voice is loud. */
  let ribbonClock = 0;

  return {
    voice,
    isGroundStill,
    lights: lights as Readonly<typeof lights>,
    time: () => time,
    level: () => level,
    smoothed: () => smoothed,
    ribbonClock: () => ribbonClock,

    step(elapsedMs: number, now: number, show: Show, heard: number) {
      const seconds = Math.min(MOST_STEP_S, elapsedMs / 1000);
      const steps = Math.min(3, Math.max(0.5, seconds * 60));
      const ease = (value: number, target: number, share: number) =>
        value + (target - value) * (1 - (1 - share) ** steps);
      const goals = targets(show);
      const sample = show.mode === 'live' ? clamp((heard - 0.06) / 0.6) : 0;
      level += (sample - level) * Math.min(1, seconds * (sample > level ? 22 : 5));
      if (show.calm) return void Object.assign(lights, goals);
      for (const light of LIGHTS) {
        const next = ease(lights[light], goals[light], EASE[light]);
        lights[light] = Math.abs(goals[light] - next) < SETTLED ? goals[light] : next;
      }
      voice.push(now, sample);
      smoothed = ease(smoothed, Math.min(1, 1.6 * heard + 0.12), 0.2);
      ribbonClock += seconds * (0.5 + 1.5 * level);
      time += seconds * (isGroundStill ? 1 - lights.ribbon : 1);
    },

    isSettled: (show: Show) => LIGHTS.every((light) => lights[light] === targets(show)[light]),

    /** The picture that a window keeps while nobody looks at it. */
    rest(show: Show) {
      Object.assign(lights, targets(show));
      smoothed = 0;
      level = 0;
      if (show.mode !== 'live') voice.clear();
    },
  };
}

export type Scene = ReturnType<typeof createScene>;
