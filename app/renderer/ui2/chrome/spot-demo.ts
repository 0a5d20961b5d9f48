import { SCENES, type Scene } from './spot-scenes';

const LOOP_MS = 3400;
/** The story's end, for those who want no movement. */
const LAST = 0.9;

/** Plays a short scene that shows a feature at work. */
export function createSpotDemo() {
  let frame = 0;
  const stop = () => cancelAnimationFrame(frame);

  function play(canvas: HTMLCanvasElement, name: string, picked = 0) {
    stop();
    const context = canvas.getContext('2d');
    if (!context) return;
    const ratio = devicePixelRatio || 1;
    const { clientWidth: width, clientHeight: height } = canvas;
    canvas.width = Math.round(width * ratio);
    canvas.height = Math.round(height * ratio);
    context.scale(ratio, ratio);
    context.lineWidth = 1.4;
    const scene: Scene = Object.entries(SCENES).find(([known]) => known === name)?.[1] ?? SCENES.toolbar;
    const draw = (time: number) => {
      context.clearRect(0, 0, width, height);
      scene({ context, width, height, picked }, time);
    };
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return draw(LAST);

    const start = performance.now();
    const next = (now: number) => {
      draw((Math.max(0, now - start) % LOOP_MS) / LOOP_MS);
      frame = requestAnimationFrame(next);
    };
    next(start);
  }

  return { play, stop };
}
