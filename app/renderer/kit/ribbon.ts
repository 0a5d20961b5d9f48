import type { Voice } from './voice';

const POINTS = 64;
const MOST_PIXELS = 3;

interface Colours {
  halo: readonly [base: number, voice: number];
  edge: string;
  middle: string;
  glow: readonly [base: number, voice: number];
  core: readonly [colour: string, base: number, voice: number];
  line: string;
  light: number;
  lime: string;
}

const DARK: Colours = {
  lime: '200,255,61',
  halo: [0.14, 0.14],
  edge: 'rgba(180,240,50,.45)',
  middle: '#d8ff6e',
  glow: [0.5, 0.22],
  core: ['244,255,208', 0.5, 0.4],
  line: 'rgba(230,255,190,.7)',
  light: 0.9,
};
const LIGHT: Colours = {
  lime: '122,204,20',
  halo: [0.16, 0.14],
  edge: 'rgba(122,204,20,.5)',
  middle: '#5ea80e',
  glow: [0.4, 0.18],
  core: ['196,240,120', 0.55, 0.3],
  line: 'rgba(255,255,255,.85)',
  light: 0.95,
};

export interface Surface {
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;
  width: number;
  height: number;
}

export interface RibbonShape {
  /** From the middle to either end, and from the line to the highest swell. */
  half: number;
  full: number;
  level: number;
  drift?: number;
  body?: number;
  glow?: number;
  /** How much of the voice its outline shows. */
  detail?: number;
}

interface Outline {
  half: number;
  full: number;
  time: number;
  detail: number;
}

function clear(element: HTMLCanvasElement, context: Surface['context'] | null): Surface | null {
  const { clientWidth: width, clientHeight: height } = element;
  if (!context || width < 10) return null;
  const { canvas } = context;
  const ratio = Math.min(MOST_PIXELS, devicePixelRatio || 1);
  const [across, down] = [Math.round(width * ratio), Math.round(height * ratio)];
  if (canvas.width !== across || canvas.height !== down) {
    canvas.width = across;
    canvas.height = down;
  }
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, width, height);
  return { context, width, height };
}

/** The canvas, cleared and as fine as the screen; null while it is not laid out. */
export const surfaceOf = (canvas: HTMLCanvasElement) => clear(canvas, canvas.getContext('2d'));

const moving = new WeakMap<HTMLCanvasElement, OffscreenCanvas>();

/** The same for what moves: its pictures go past the page's own painting, which costs more than to draw them. */
export function movingSurfaceOf(element: HTMLCanvasElement): Surface | null {
  const canvas = moving.get(element) ?? element.transferControlToOffscreen();
  moving.set(element, canvas);
  return clear(element, canvas.getContext('2d'));
}

/** From one end of the ribbon to the other. */
const PLACES = Array.from({ length: POINTS + 1 }, (_, index) => index / POINTS);
const ENVELOPE = PLACES.map((place) => Math.max(0, Math.sin(Math.PI * place)) ** 0.72);

/** A slow ripple that keeps the band alive in silence. */
function ripple(place: number, time: number): number {
  const waves =
    0.5 * Math.sin(11 * place + 6.1 * time) +
    0.3 * Math.sin(23 * place - 4.3 * time) +
    0.2 * Math.sin(41 * place + 9.7 * time);
  return 0.2 + 0.8 * (0.5 + 0.5 * waves);
}

/** A band of lime whose outline swells with the voice. `clock` is its own time, which runs faster with the voice. */
export function paintRibbon({ context, width, height }: Surface, voice: Voice, clock: number, shape: RibbonShape) {
  const { half, full, level, drift = 1, glow = 1, detail = 1, body = 0.6 + 0.4 * level } = shape;
  const colours = document.documentElement.dataset.theme === 'light' ? LIGHT : DARK;
  const [cx, cy] = [width / 2, height / 2];

  // The same for every outline of this picture.
  const heard = PLACES.map((place) => voice.at(place, drift));

  // No path of its own: those are kept until the next collection of garbage, a hundred a second.
  function trace(outline: Outline, left = cx - outline.half): void {
    const { time } = outline;
    context.beginPath();
    let [lastX, lastY] = [left, cy];
    context.moveTo(lastX, lastY);
    for (let step = 1; step < 2 * (POINTS + 1); step++) {
      const isTop = step <= POINTS;
      const index = isTop ? step : 2 * POINTS + 1 - step;
      const place = index / POINTS;
      const swell = 1 - 0.6 * outline.detail + 1.3 * outline.detail * (heard[index] ?? 0);
      const offset = outline.full * (ENVELOPE[index] ?? 0) * body * swell * ripple(isTop ? place : place + 0.37, time);
      const x = left + 2 * outline.half * place;
      const y = isTop ? cy - offset : cy + offset;
      context.quadraticCurveTo(lastX, lastY, (lastX + x) / 2, (lastY + y) / 2);
      lastX = x;
      lastY = y;
    }
    context.closePath();
  }

  trace({ half: half * 1.06, full: full * 1.34, time: clock * 0.62 + 1.7, detail: 0.22 * detail });
  context.fillStyle = `rgba(${colours.lime},${colours.halo[0] + colours.halo[1] * level})`;
  context.fill();

  const outline = { half, full, time: clock, detail: 0.42 * detail };
  // Thrown by a plain shape beyond the canvas: one with a gradient throws the same at ten times the cost.
  trace(outline, cx - half - 2 * width);
  context.shadowOffsetX = 2 * context.canvas.width;
  context.shadowColor = `rgba(${colours.lime},${colours.glow[0] + colours.glow[1] * level})`;
  context.shadowBlur = (7 + 6 * level) * glow;
  context.fillStyle = colours.middle;
  context.fill();
  context.shadowBlur = 0;
  context.shadowOffsetX = 0;

  trace(outline);
  const band = context.createLinearGradient(0, cy - full, 0, cy + full);
  band.addColorStop(0, colours.edge);
  band.addColorStop(0.5, colours.middle);
  band.addColorStop(1, colours.edge);
  context.fillStyle = band;
  context.fill();

  trace({ half: half * 0.9, full: full * 0.44, time: clock * 1.25 + 0.6, detail: 0.6 * detail });
  const [core, base, more] = colours.core;
  context.fillStyle = `rgba(${core},${base + more * level})`;
  context.fill();

  context.fillStyle = colours.line;
  context.fillRect(cx - half, cy - 0.5, half * 2, 1);

  return {
    /** A light that runs along the band once in a good second, as if it read it. */
    read(now: number): void {
      const along = ((now / 1000) * 0.95) % 1;
      const x = cx - half - 16 + along * 2 * (half + 16);
      const light = context.createLinearGradient(x - 16, 0, x + 16, 0);
      light.addColorStop(0, 'rgba(255,255,255,0)');
      light.addColorStop(0.5, `rgba(255,255,255,${colours.light})`);
      light.addColorStop(1, 'rgba(255,255,255,0)');
      trace({ half, full: full * 1.02, time: clock, detail: 0 });
      context.save();
      context.clip();
      context.fillStyle = light;
      context.fillRect(x - 16, cy - full * 2, 32, full * 4);
      context.restore();
    },
  };
}
