import type { DownloadProgress } from '../../shared/models';

const WINDOW_MS = 3000;
const TELL_MS = 250;

/** How far a download is and how fast, told often enough to watch and smooth enough to read. */
export function createPace(total: number, tell: () => void) {
  let done = 0;
  let rate = 0;
  let since = performance.now();
  let lately = 0;
  let toldAt = performance.now();

  return {
    /** `received`: how much of it came just now. */
    arrived(bytes: number, received: number): void {
      const now = performance.now();
      done = bytes;
      lately += received;
      if (now - since >= WINDOW_MS) {
        const latest = (lately * 1000) / (now - since);
        rate = rate === 0 ? latest : (rate + latest) / 2;
        since = now;
        lately = 0;
      }
      if (now - toldAt <= TELL_MS) return;
      toldAt = now;
      tell();
    },
    now: (): DownloadProgress => ({ done, total, rate: Math.round(rate) }),
  };
}
