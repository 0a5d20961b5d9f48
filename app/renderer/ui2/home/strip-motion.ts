import { chosenTarget, glideStep, minOffset, type Row, rubber, snap } from './strip-row';

/** A shorter way is a press. */
const DRAG_LEAST = 6;
const FLING_WITHIN_MS = 90;
const FLING_GAIN = 240;
const FLING_MOST = 480;
const WHEEL_LINE = 32;
const WHEEL_SETTLES_MS = 170;

interface Drag {
  pointer: number;
  from: number;
  start: number;
  lastX: number;
  lastAt: number;
  velocity: number;
  moving: boolean;
}

/** Moves the row of values: by hand, by the wheel, and to the chosen value. */
export function createStripMotion(box: HTMLElement, row: HTMLElement, chosenIndex: () => number) {
  const calm = matchMedia('(prefers-reduced-motion: reduce)');
  let measured: Row = { box: 0, width: 0, items: [] };
  let offset = 0;
  let target = 0;
  let frame = 0;
  let steppedAt = 0;
  let drag: Drag | null = null;
  let swallowsPress = false;
  let wheelTimer: ReturnType<typeof setTimeout> | undefined;

  function measure() {
    const items = [...row.children].map((item) => {
      const { offsetLeft: left, offsetWidth: width } = item as HTMLElement;
      return { left, width };
    });
    measured = { box: box.clientWidth, width: row.scrollWidth, items };
  }

  // On whole pixels the names stay as sharp as all other text.
  function draw() {
    row.style.transform = `translateX(${Math.round(offset)}px)`;
  }

  function jump(to: number) {
    offset = target = to;
    draw();
  }

  function step(time: number) {
    frame = 0;
    offset = drag?.moving ? target : glideStep(offset, target, steppedAt ? time - steppedAt : 1000 / 60);
    steppedAt = time;
    draw();
    if (offset !== target) ask();
    else steppedAt = 0;
  }

  function ask() {
    if (!frame) frame = requestAnimationFrame(step);
  }

  function glide(to: number) {
    if (calm.matches) return jump(to);
    target = to;
    ask();
  }

  function place(smoothly: boolean) {
    if (box.clientWidth === 0) return;
    measure();
    const to = chosenTarget(measured, chosenIndex(), target);
    if (smoothly) glide(to);
    else jump(to);
  }

  function move(event: PointerEvent) {
    if (!drag || event.pointerId !== drag.pointer) return;
    const way = event.clientX - drag.from;
    if (!drag.moving) {
      if (Math.abs(way) < DRAG_LEAST) return;
      drag.moving = true;
      box.classList.add('is-held');
      box.setPointerCapture(event.pointerId);
    }
    const pace = (event.clientX - drag.lastX) / Math.max(1, event.timeStamp - drag.lastAt);
    drag.velocity = 0.6 * drag.velocity + 0.4 * pace;
    drag.lastX = event.clientX;
    drag.lastAt = event.timeStamp;
    target = rubber(measured, drag.start + way);
    ask();
  }

  function release(event: PointerEvent) {
    const ended = drag;
    if (!ended || event.pointerId !== ended.pointer) return;
    drag = null;
    if (!ended.moving) return;
    box.classList.remove('is-held');
    swallowsPress = true;
    setTimeout(() => {
      swallowsPress = false;
    });
    const isFling = event.timeStamp - ended.lastAt < FLING_WITHIN_MS;
    const fling = isFling ? Math.min(Math.max(ended.velocity * FLING_GAIN, -FLING_MOST), FLING_MOST) : 0;
    glide(snap(measured, target + fling));
  }

  function wheel(event: WheelEvent) {
    measure();
    if (minOffset(measured) === 0) return;
    event.preventDefault();
    const { deltaX, deltaY, deltaMode } = event;
    const delta = Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY;
    clearTimeout(wheelTimer);
    wheelTimer = setTimeout(() => glide(snap(measured, target)), WHEEL_SETTLES_MS);
    glide(rubber(measured, target - delta * (deltaMode === WheelEvent.DOM_DELTA_LINE ? WHEEL_LINE : 1)));
  }

  box.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    measure();
    const { clientX, timeStamp, pointerId } = event;
    drag = {
      pointer: pointerId,
      from: clientX,
      start: offset,
      lastX: clientX,
      lastAt: timeStamp,
      velocity: 0,
      moving: false,
    };
  });
  // On the window: a press that leaves the row before it is a drag still belongs to it.
  window.addEventListener('pointermove', move);
  window.addEventListener('pointerup', release);
  window.addEventListener('pointercancel', release);
  box.addEventListener('wheel', wheel, { passive: false });
  box.addEventListener(
    'click',
    (event) => {
      if (!swallowsPress) return;
      event.stopPropagation();
      event.preventDefault();
    },
    true,
  );
  // Nothing scrolls the box: whoever walks through the values with the keyboard is followed.
  box.addEventListener('focusin', ({ target: item }) => {
    if (!(item instanceof HTMLElement) || !item.matches(':focus-visible')) return;
    measure();
    glide(chosenTarget(measured, [...row.children].indexOf(item), target));
  });
  box.addEventListener('focusout', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Node && box.contains(relatedTarget))) place(true);
  });
  new ResizeObserver(() => place(false)).observe(box);

  return { place, restart: () => jump(0) };
}
