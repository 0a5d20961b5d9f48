import type { Join, U2 } from '../u2';

declare module '../u2' {
  interface U2 {
    /** For a look at what costs time: the endless animations that are held, and those that move. */
    clockInfo(): { held: number; awake: string[] };
  }
}

const RATE = 30;
/** A dot that breathes is not worth thirty whole frames a second. */
const DOT_RATE = 4;
const SCAN_EVERY_MS = 1000;
/** Frames come a little early or late. */
const SLACK_MS = 8;

function isEndless(animation: Animation): boolean {
  return animation instanceof CSSAnimation && animation.effect?.getComputedTiming().iterations === Infinity;
}

const elementOf = (animation: Animation) => {
  const { effect } = animation;
  return effect instanceof KeyframeEffect ? effect.target : null;
};

const pseudoOf = ({ effect }: Animation) => (effect instanceof KeyframeEffect ? effect.pseudoElement : null);
const styleName = (animation: Animation) => (animation instanceof CSSAnimation ? animation.animationName : '?');

function nameOf(animation: Animation): string {
  const element = elementOf(animation);
  const place = element?.id ? `#${element.id}` : element?.classList[0] || element?.tagName;
  return `${styleName(animation)}@${place}${pseudoOf(animation) ?? ''}`;
}

/** The engine keeps a paused animation for good, also when its element has lost it or has got it anew. */
function isLeftOver(animation: Animation): boolean {
  const element = elementOf(animation);
  if (!element?.isConnected) return true;
  const [name, pseudo] = [styleName(animation), pseudoOf(animation)];
  const alike = element
    .getAnimations({ subtree: true })
    .filter((one) => elementOf(one) === element && styleName(one) === name && pseudoOf(one) === pseudo);
  // The newest stands last.
  return alike.at(-1) !== animation || !getComputedStyle(element, pseudo).animationName.split(', ').includes(name);
}

/**
 * Moves the endless animations of the style sheets on the window's clock. Left to the engine, each of them asks for a
 * frame at every refresh of the display, and a whole pass of style, layout and paint with it.
 */
export const joinAnimations: Join<'clockInfo'> = (u2: U2) => {
  const roots = [u2.root, u2.obRoot, u2.overlay];
  /** By animation, where it stands. */
  const held = new Map<Animation, number>();
  let awake: Animation[] = [];
  let dirty = true;
  let scanned = 0;
  let stepped = 0;

  function qualifies(animation: Animation): boolean {
    const element = elementOf(animation);
    // The engine's process dies of a paused animation that a "::before" has lost; such ones only mark a wait.
    if (!element || pseudoOf(animation)) return false;
    // What lasts only as long as a text is written keeps the display's own rate.
    return !element.closest('.wcard') && roots.some((root) => root.contains(element));
  }

  function scan(time: number) {
    dirty = false;
    scanned = time;
    for (const animation of document.getAnimations()) {
      if (held.has(animation) || animation.playState !== 'running' || !isEndless(animation)) continue;
      if (!qualifies(animation)) continue;
      held.set(animation, Number(animation.currentTime ?? 0));
      animation.pause();
    }
    for (const animation of [...held.keys()]) {
      // The time of a cancelled animation is left alone: setting it would bring it back.
      if (animation.playState !== 'idle' && !isLeftOver(animation)) continue;
      animation.cancel();
      held.delete(animation);
    }
    awake = [...held.keys()].filter((animation) => {
      const element = elementOf(animation);
      return element && getComputedStyle(element).visibility === 'visible';
    });
  }

  const isDot = (animation: Animation) => elementOf(animation)?.classList.contains('dot');
  function rate(): number {
    // What has just begun is held also while nobody looks, or it would run.
    if (dirty) return RATE;
    if (!u2.looked() || awake.length === 0) return 0;
    return awake.every(isDot) ? DOT_RATE : RATE;
  }

  function step(time: number) {
    const gap = time - stepped;
    const usual = 1000 / (rate() || RATE);
    // The clock runs faster for others.
    if (!dirty && gap < usual - SLACK_MS) return;
    // A longer gap was a sleep.
    const by = gap < 2 * usual ? gap : usual;
    stepped = time;
    if (dirty || time - scanned > SCAN_EVERY_MS) scan(time);
    if (!u2.looked()) return;
    for (const animation of awake) {
      if (animation.playState === 'idle') {
        held.delete(animation);
        dirty = true;
        continue;
      }
      const next = (held.get(animation) ?? 0) + by;
      held.set(animation, next);
      animation.currentTime = next;
    }
  }

  function look() {
    dirty = true;
    u2.clock.kick();
  }
  for (const root of roots) {
    root.addEventListener('animationstart', look);
    root.addEventListener('animationcancel', look);
  }
  new MutationObserver(look).observe(document.body, { attributeFilter: ['class'] });
  u2.on('screen', look);
  u2.clock.add(rate, step);
  return { clockInfo: () => ({ held: held.size, awake: awake.map(nameOf) }) };
};
