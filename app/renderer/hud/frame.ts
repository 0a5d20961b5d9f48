import type { Call } from './call';
import { byId } from './elements';
import { createSpring } from './spring';

export type PageState =
  | 'idle'
  | 'hover'
  | 'listen'
  | 'write'
  | 'done'
  | 'err'
  | 'copied'
  | 'menu'
  | 'copy'
  | 'hub'
  | 'sub'
  | 'subpick'
  | 'agent';

/** The states that are not here are as high as what is in them. */
const HEIGHTS: Partial<Record<PageState, number>> = {
  idle: 8,
  hover: 38,
  listen: 42,
  write: 38,
  done: 38,
  err: 38,
  copied: 38,
};
const CARD_CORNER = 26;
const AT_REST = { width: 36, height: 8, corner: CARD_CORNER };
const SUBTITLES_CORNER = 24;
const ENTER_MS = 260;
const STEADY_AFTER_MS = 520;
const COPIED_MS = 2400;
const STILL_MS = 4000;
const READING_MS = 15_000;
const enteredFrom: readonly PageState[] = ['idle', 'hover', 'hub'];

/** While it shrinks, a hand is still on its way to what it saw. */
const STILL_SEEN_MS = 300;

export const isResting = (state: PageState) => state === 'idle' || state === 'hover';
export const isCard = (state: PageState) => state === 'menu' || state === 'copy';
export const isPanel = (state: PageState) => state === 'hub' || state === 'subpick' || state === 'agent';

/** So that the capsule and its layer both stand on whole pixels in the middle of the window. */
export const even = (value: number) => 2 * Math.ceil((value - 0.01) / 2);

export interface FramePorts {
  call: Call;
  /** Before the new layer is measured. */
  entering(state: PageState): void;
  entered(state: PageState): void;
  /** The capsule has somewhere to go. */
  moves(): void;
  isAgentListening(): boolean;
  isCallQuiet(): boolean;
}

export type Frame = ReturnType<typeof createFrame>;

/**
 * One capsule in which every state is a layer. It grows and shrinks by a spring; the window gets its room at once when the
 * capsule grows, and gives it back once the capsule has come to rest.
 */
export function createFrame(ports: FramePorts) {
  const { call } = ports;
  const pill = byId('pill');
  const spring = createSpring(AT_REST);
  const calm = matchMedia('(prefers-reduced-motion: reduce)');
  let state: PageState = 'idle';
  /** What it has shown before it came to rest. */
  let left: { state: PageState; at: number } = { state, at: Number.NEGATIVE_INFINITY };
  let timers: number[] = [];
  let micOff = false;
  let isPointerDoubted = false;
  let isPointerLost = false;
  let pointerPlace = '';
  let stillness = 0;
  /** The layer that is drawn at the share of its size that the capsule has reached. */
  let scaled: { layer: HTMLElement; width: number; height: number } | null = null;
  let fitNow = '';
  let reported = '';
  /** The screen still shows the size before, which the window must not cut off. */
  let hasLeapt = false;

  const layerOf = (of: PageState) => pill.querySelector<HTMLElement>(isCard(of) ? '.pl-card' : `.pl-${of}`);

  /** Belongs to the state: the next one cancels it. */
  function later(act: () => void, ms: number): number {
    const timer = window.setTimeout(act, ms);
    timers.push(timer);
    return timer;
  }

  function sizeTo(width: number, height: number, settled?: PageState): void {
    const [w, h] = [Math.ceil(width), Math.ceil(height)];
    if (reported === `${w}x${h}`) return;
    reported = `${w}x${h}`;
    void call('size', { w, h, ...(settled && { settled }) });
  }

  function apply(): void {
    const { width, height, corner } = spring.at;
    pill.style.width = `${Math.max(20, width).toFixed(2)}px`;
    pill.style.height = `${Math.max(6, height).toFixed(2)}px`;
    pill.style.borderRadius = `${Math.max(3, Math.min(corner, height / 2)).toFixed(2)}px`;
    if (!scaled) return;
    const share = Math.min(width / scaled.width, height / scaled.height);
    const fit = Math.max(0.02, Math.min(1, share)).toFixed(3);
    // No style variable: everything inside would be styled anew with each frame.
    if (fit !== fitNow) scaled.layer.style.transform = `translate(-50%, -50%) scale(${fit})`;
    fitNow = fit;
  }

  /** A low capsule is round at both ends all the same, on its way from a card too. */
  const cornerFor = (of: PageState) => (of === 'sub' && !ports.isCallQuiet() ? SUBTITLES_CORNER : CARD_CORNER);

  /** Measures the layer of a state and lets the capsule grow or shrink to it. */
  function target(of: PageState = state): void {
    const layer = layerOf(of);
    const unfolds = isCard(of) || isPanel(of);
    if (layer && !unfolds) {
      layer.style.width = '';
      const computed = Number.parseFloat(getComputedStyle(layer).width);
      layer.style.width = `${even(computed || layer.offsetWidth)}px`;
    }
    const width = of === 'idle' || !layer ? AT_REST.width : even(layer.offsetWidth);
    const height = HEIGHTS[of] || even(layer?.offsetHeight ?? 0) || AT_REST.height;
    spring.aim({ width, height, corner: cornerFor(of) });
    scaled = unfolds || !layer ? null : { layer, width: Math.max(1, layer.offsetWidth), height };
    fitNow = '';
    const { at } = spring;
    sizeTo(Math.max(width, at.width) * 1.04 + 4, Math.max(height, at.height) * 1.06 + 2);
    apply();
    ports.moves();
  }

  function jump(): void {
    spring.jump();
    apply();
  }

  function leap(): void {
    jump();
    hasLeapt = true;
    later(() => {
      hasLeapt = false;
      pill.classList.remove('is-enter');
      reportSettled();
    }, ENTER_MS);
  }

  /** The exact size, without the room for growing. */
  function reportSettled(): void {
    const { width, height } = spring.target();
    if (spring.settled() && !hasLeapt) sizeTo(width, height, state);
  }

  function go(next: PageState): void {
    ports.entering(next);
    const before = state;
    for (const timer of timers) clearTimeout(timer);
    timers = [];
    hasLeapt = false;
    state = next;
    if (isResting(next) && !isResting(before)) left = { state: before, at: performance.now() };
    const marks = [micOff && 'is-muted', ports.isAgentListening() && 'is-agent'];
    pill.className = ['mpill', `s-${next}`, ...marks].filter(Boolean).join(' ');
    target();

    if ((next === 'listen' || next === 'sub') && enteredFrom.includes(before)) {
      leap();
      // A pill that is there already would blink.
      pill.classList.toggle('is-enter', before !== 'hover');
    } else if (calm.matches) leap();
    if (next === 'listen' || next === 'write') later(() => pill.classList.add('is-steady'), STEADY_AFTER_MS);
    if (next === 'copied') later(() => void call('close'), COPIED_MS);
    ports.entered(next);
  }

  return {
    pill,
    spring,
    state: () => state,
    /** At rest, what a press still means; null: the pill itself. */
    stillSeen: () => (performance.now() - left.at < STILL_SEEN_MS ? left.state : null),
    isUnderPointer: () => !isPointerLost && pill.matches(':hover'),
    doubtPointer(on: boolean): void {
      isPointerDoubted = on;
    },
    /**
     * Where nobody tells that the pointer leaves, one that is still for long counts as gone. False: it still is, and only the
     * pill has moved beneath its last place.
     */
    pointerIsHere({ clientX, clientY }: MouseEvent, gone: () => void): boolean {
      const place = `${clientX},${clientY}`;
      if (isPointerLost && place === pointerPlace) return false;
      isPointerLost = false;
      pointerPlace = place;
      clearTimeout(stillness);
      if (!isPointerDoubted) return true;
      const patience = isCard(state) || isPanel(state) ? READING_MS : STILL_MS;
      stillness = window.setTimeout(() => {
        isPointerLost = true;
        gone();
      }, patience);
      return true;
    },
    isOpen: () => isCard(state) || isPanel(state),
    go,
    target,
    later,

    reportSettled,

    stepSpring(now: number): void {
      const wasStill = spring.arrived();
      spring.step(now);
      if (!wasStill) apply();
    },

    /** What was open under the pointer closes unseen, so that the pill comes back as it will stay. */
    hide(): void {
      document.body.style.opacity = '0';
      if (state === 'hover' || state === 'hub') go('idle');
      jump();
      hasLeapt = false;
      reportSettled();
    },
    show(): void {
      document.body.style.opacity = '';
    },

    micOff: () => micOff,
    mute(off: boolean): void {
      micOff = off;
      pill.classList.toggle('is-muted', off);
    },
  };
}
