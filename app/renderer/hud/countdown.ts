/** A gap in the frames, as after a rest, is no time that anybody had. */
const LONGEST_MS = 250;

/** A line that grows shorter until the card closes. */
export function createCountdown(usual: number, bar: HTMLElement, over: () => void) {
  let total = usual;
  let left = total;
  let last = 0;
  return {
    restart(ms = usual): void {
      total = ms;
      left = ms;
    },
    tick(now: number, stands: boolean): void {
      if (!stands) left -= Math.min(LONGEST_MS, Math.max(0, now - last));
      last = now;
      if (left <= 0) {
        left = total;
        over();
      }
      bar.style.transform = `scaleX(${(left / total).toFixed(4)})`;
    },
  };
}
