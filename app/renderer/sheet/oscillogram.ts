import { roundedBar } from '../engine/recorder/waves';

const LST_SLOTS = 192;
const BAR = 4;
const STEP = 8.8;
const SAMPLE_MS = 50;

/** How many bars fit, and where the strip starts so that it stands in the middle. */
export function barsAcross(width: number): { count: number; left: number } {
  const count = Math.min(LST_SLOTS, Math.max(8, Math.floor((width + STEP - BAR) / STEP)));
  return { count, left: (width - (count * STEP - (STEP - BAR))) / 2 };
}

/** The voice of the last seconds, the newest at the right. */
export function createOscillogram(canvas: () => HTMLCanvasElement | null, lstLevel: () => number) {
  let lstLevels: number[] = [];
  let lstPump: ReturnType<typeof setInterval> | undefined;
  let lstFrame = 0;

  function drawListeningWave() {
    const target = canvas();
    const width = target?.clientWidth ?? 0;
    const height = target?.clientHeight ?? 0;
    const context = target?.getContext('2d');
    if (!target || !context || !width || !height) return;
    const wanted = Math.round(width * devicePixelRatio);
    if (target.width !== wanted) {
      target.width = wanted;
      target.height = Math.round(height * devicePixelRatio);
    }
    context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
    context.clearRect(0, 0, width, height);
    context.fillStyle = '#ff3b3b';
    const { count, left } = barsAcross(width);
    for (const [index, level] of lstLevels.slice(LST_SLOTS - count).entries()) {
      const tall = Math.max(BAR, 0.86 * height * level);
      roundedBar(context, left + index * STEP, (height - tall) / 2, BAR, tall);
    }
  }

  function stopListeningWave() {
    clearInterval(lstPump);
    cancelAnimationFrame(lstFrame);
  }

  return {
    startListeningWave() {
      stopListeningWave();
      lstLevels = new Array<number>(LST_SLOTS).fill(0);
      lstPump = setInterval(() => {
        lstLevels.shift();
        lstLevels.push(lstLevel());
      }, SAMPLE_MS);
      const frame = () => {
        drawListeningWave();
        lstFrame = requestAnimationFrame(frame);
      };
      lstFrame = requestAnimationFrame(frame);
    },
    stopListeningWave,
  };
}
