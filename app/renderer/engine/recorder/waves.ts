import { barLevel } from './voice-meter';

export type WaveMode = 'idle' | 'recording' | 'working';

export interface WaveOptions {
  bars?: number;
  /** Bars grow from the middle, else from the bottom. */
  mirrored?: boolean;
  idleAmp?: number;
}

export interface Wave {
  readonly canvas: HTMLCanvasElement;
  /** Lets go of a canvas that left the page. */
  remove(): void;
}

type Colour = readonly [red: number, green: number, blue: number];
const BRAND_CORE: Colour = [122, 204, 20];
const BRAND_EDGE: Colour = [232, 132, 58];
const RECORDING = '#ff3b3b';
const WORKING = '#c8ff3d';
const GAP = 2;
const IDLE_FPS = 12;

export function roundedBar(context: CanvasRenderingContext2D, x: number, y: number, width: number, height: number) {
  const radius = Math.min(width / 2, 2);
  context.beginPath();
  context.moveTo(x + radius, y);
  context.arcTo(x + width, y, x + width, y + height, radius);
  context.arcTo(x + width, y + height, x, y + height, radius);
  context.arcTo(x, y + height, x, y, radius);
  context.arcTo(x, y, x + width, y, radius);
  context.closePath();
  context.fill();
}

/** Lime in the middle to apricot at the edges, mixed in linear light so that no mud lies between. */
export function brandTone(distance: number): string {
  const share = Math.min(1, Math.max(0, distance)) ** 1.35;
  const mix = BRAND_CORE.map((core, channel) => {
    const [from, to] = [core, BRAND_EDGE[channel] ?? 0].map((value) => (value / 255) ** 2.2);
    return Math.round(((from ?? 0) + ((to ?? 0) - (from ?? 0)) * share) ** (1 / 2.2) * 255);
  });
  return `rgb(${mix.join(', ')})`;
}

function targetLevel(mode: WaveMode, index: number, bars: number, idleAmp: number, seconds: number): number {
  if (mode === 'working') return 0.18 + 0.4 * Math.abs(Math.sin((2 * Math.PI * index) / bars - 3.2 * seconds));
  const swell = Math.sin(0.42 * index + 1.1 * seconds) * Math.sin(0.17 * index + 0.6 * seconds);
  return idleAmp + 1.5 * idleAmp * Math.abs(swell);
}

/** The brand's equalizer: slow and two-toned at rest, red with the voice, lime while the text is written. */
export function createWaves(spectrum: () => Uint8Array | null) {
  const waves = new Set<Wave & { draw(mode: WaveMode, seconds: number, sound: Uint8Array | null): void }>();
  let mode: WaveMode = 'idle';
  let running = false;
  let startedAt = 0;
  let frame = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;

  function createWave(canvas: HTMLCanvasElement | null, options: WaveOptions = {}): Wave | null {
    const context = canvas?.getContext('2d');
    if (!canvas || !context) return null;
    const { bars = 54, mirrored = true, idleAmp = 0.12 } = options;
    const levels = new Array<number>(bars).fill(0);
    let width = 0;
    let height = 0;

    function draw(now: WaveMode, seconds: number, sound: Uint8Array | null) {
      if (!context || !width || !height) return;
      context.clearRect(0, 0, width, height);
      context.globalAlpha = now === 'idle' ? 0.5 : 0.92;
      const barWidth = Math.max(1.5, width / bars - GAP);
      const middle = (bars - 1) / 2;
      for (const [index, before] of levels.entries()) {
        const target =
          now === 'recording' && sound ? barLevel(sound, index, bars) : targetLevel(now, index, bars, idleAmp, seconds);
        const level = before + (target - before) * 0.28;
        levels[index] = level;
        const tall = Math.max(0.02, level) * height * (mirrored ? 0.86 : 0.9);
        context.fillStyle =
          now === 'recording' ? RECORDING : now === 'working' ? WORKING : brandTone(Math.abs(index - middle) / middle);
        roundedBar(context, index * (barWidth + GAP), mirrored ? (height - tall) / 2 : height - tall, barWidth, tall);
      }
    }

    function resize() {
      if (!canvas || !context) return;
      width = canvas.clientWidth;
      height = canvas.clientHeight;
      if (!width || !height) return;
      canvas.width = Math.round(width * devicePixelRatio);
      canvas.height = Math.round(height * devicePixelRatio);
      context.setTransform(devicePixelRatio, 0, 0, devicePixelRatio, 0, 0);
    }

    const observer = new ResizeObserver(resize);
    observer.observe(canvas);
    resize();
    const wave = {
      canvas,
      draw,
      remove() {
        observer.disconnect();
        waves.delete(wave);
      },
    };
    waves.add(wave);
    return wave;
  }

  function step(now: number) {
    if (!running) return;
    startedAt ||= now;
    const sound = mode === 'recording' ? spectrum() : null;
    for (const wave of waves) wave.draw(mode, (now - startedAt) / 1000, sound);
    if (mode === 'idle') {
      pause = setTimeout(() => {
        frame = requestAnimationFrame(step);
      }, 1000 / IDLE_FPS);
    } else {
      frame = requestAnimationFrame(step);
    }
  }

  return {
    createWave,
    setWaveMode(next: WaveMode) {
      mode = next;
    },
    startWaveLoop() {
      if (running) return;
      running = true;
      frame = requestAnimationFrame(step);
    },
    stopWaveLoop() {
      running = false;
      startedAt = 0;
      clearTimeout(pause);
      cancelAnimationFrame(frame);
    },
  };
}
