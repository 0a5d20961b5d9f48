/*
 * Draws the voice on a canvas as a ribbon that opens while the microphone listens and closes into
 * a thin line afterwards. The clock calls for pictures only while the page is shown and the ribbon
 * isn't settled. Each picture fetches a level, smooths it and paints. Once settled, only a kick, a
 * new theme or a resize paints the line again.
 */
import { paintRibbon, surfaceOf } from '../../kit/ribbon';
import { createVoice } from '../../kit/voice';
import type { Clock } from '../core/clock';

export interface RibbonPorts {
  clock: Clock;
  canvas(): HTMLCanvasElement | null;
  isShown(): boolean;
  isListening(): boolean;
  /** Comes with every picture while it listens, and gives the level, 0 to 1. */
  listen(now: number, seconds: number): number;
}

const MOST_HALF = 250;
const MARGIN = 24;
const FULL = 50;
/**
 * A late picture counts as 50 ms at most, so a stall doesn't make the ribbon jump.
 */
const MOST_STEP_S = 0.05;
const LINE = 1.5;
const CLOSED = 0.004;

/** The voice as it is heard. When nobody listens it closes into its line, which needs no more drawing. */
export function createMicrophoneRibbon({ clock, canvas, isShown, isListening, listen }: RibbonPorts) {
  const voice = createVoice();
  const calm = matchMedia('(prefers-reduced-motion: reduce)');
  let last = 0;
  let shown = 0;
  let openness = 0;
  let ribbonTime = 0;

  const isSettled = () => !isListening() && openness < CLOSED;

  function paint(now: number) {
    const place = canvas();
    const surface = place && surfaceOf(place);
    if (!surface) return;
    const { context, width, height } = surface;
    // A canvas 400 wide gives a half of 176; from 548 on it stays at 250.
    const half = Math.min(MOST_HALF, width / 2 - MARGIN);
    context.fillStyle = getComputedStyle(place).color;
    context.beginPath();
    context.ellipse(width / 2, height / 2, half, LINE, 0, 0, 2 * Math.PI);
    context.fill();
    if (isSettled()) return;
    const full = FULL * openness;
    const body = 0.6 + 0.4 * shown;
    // Already opaque when a quarter open, so the ribbon fades only near the line.
    context.globalAlpha = Math.min(1, openness * 4);
    paintRibbon(surface, voice, ribbonTime, {
      half,
      full,
      body,
      level: shown,
      drift: voice.drift(now),
      glow: full / 15.5,
    });
    context.globalAlpha = 1;
  }

  function draw(now: number) {
    // Zero stands for no picture before this one, and a sixtieth of a second is assumed.
    const seconds = last ? Math.min(MOST_STEP_S, (now - last) / 1000) : 1 / 60;
    last = now;
    // A level up to 0.04 counts as silence and 0.64 as full; 0.34 gives 0.5.
    const heard = isListening() ? Math.min(1, Math.max(0, (listen(now, seconds) - 0.04) / 0.6)) : 0;
    voice.push(now, heard);
    // Rises quickly with the voice and falls slowly after it.
    shown += (heard - shown) * Math.min(1, seconds * (heard > shown ? 22 : 5));
    openness += (Number(isListening()) - openness) * (calm.matches ? 1 : Math.min(1, seconds * 9));
    if (!calm.matches) ribbonTime += seconds * (0.5 + 1.5 * shown);
    paint(now);
  }

  clock.add(() => (isShown() && !isSettled() ? 60 : 0), draw);
  const repaint = () => void (isShown() && isSettled() && paint(last));
  new MutationObserver(repaint).observe(document.documentElement, { attributeFilter: ['data-theme'] });
  window.addEventListener('resize', repaint);

  return {
    /** The state has changed, or the page with it has come up. */
    kick() {
      // Otherwise the time spent at rest would count as one long step.
      last = 0;
      if (isSettled()) repaint();
      else clock.kick();
    },
  };
}
