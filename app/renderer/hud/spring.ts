export interface Capsule {
  width: number;
  height: number;
  corner: number;
}

/** Critically damped: nine tenths of the way in 0.15 s, and never past the end. */
const STIFFNESS = 676;
const DAMPING = 52;
const STEP_S = 0.004;
const LONGEST_S = 0.25;
const SIDES = ['width', 'height', 'corner'] as const;

/** Runs on the clock, not by the frame: a late frame shows the capsule where it would be by then. */
export function createSpring(start: Capsule) {
  const at = { ...start };
  const speed: Capsule = { width: 0, height: 0, corner: 0 };
  let to = { ...start };
  let last = 0;

  const arrived = () => SIDES.every((side) => at[side] === to[side]);

  return {
    at: at as Readonly<Capsule>,
    target: () => to,
    arrived,
    aim(target: Capsule): void {
      to = target;
    },
    /** The time that has passed at rest moves nothing. */
    rouse(now: number): void {
      last = now;
    },
    step(now: number): void {
      const elapsed = Math.min(LONGEST_S, Math.max(0, (now - last) / 1000));
      last = now;
      if (arrived()) return;
      for (let left = elapsed; left > 1e-9; left -= STEP_S) {
        const step = Math.min(STEP_S, left);
        for (const side of SIDES) {
          speed[side] += (STIFFNESS * (to[side] - at[side]) - DAMPING * speed[side]) * step;
          at[side] += speed[side] * step;
        }
      }
      for (const side of SIDES) {
        if (Math.abs(to[side] - at[side]) >= 0.05 || Math.abs(speed[side]) >= 0.5) continue;
        at[side] = to[side];
        speed[side] = 0;
      }
    },
    jump(): void {
      Object.assign(at, to);
      Object.assign(speed, { width: 0, height: 0, corner: 0 });
    },
    /** The size hardly changes any more. */
    settled: () =>
      Math.abs(speed.width) + Math.abs(speed.height) < 2 &&
      Math.abs(to.width - at.width) + Math.abs(to.height - at.height) < 1.5,
  };
}
