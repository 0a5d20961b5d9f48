import type { Asks } from './asks';
import type { Display, Displays, Point, Rectangle, Size } from './contract';
import { createEmitter } from './events';
import type { Host } from './host';

/** Squared, from a point to the nearest point of a rectangle. */
function distance(point: Point, { x, y, width, height }: Rectangle): number {
  const across = Math.max(x - point.x, 0, point.x - (x + width - 1));
  const down = Math.max(y - point.y, 0, point.y - (y + height - 1));
  return across ** 2 + down ** 2;
}

function shared(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}

function best(displays: readonly Display[], score: (display: Display) => number): Display {
  const [first = NOWHERE, ...others] = displays;
  return others.reduce((found, display) => (score(display) > score(found) ? display : found), first);
}

/** Before the first word of the host, and while a laptop has every display switched off. */
const FULL_HD: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 };
const NOWHERE: Display = { id: 'none', bounds: FULL_HD, workArea: FULL_HD, scale: 1 };

export const nearestDisplay = (displays: readonly Display[], point: Point): Display =>
  best(displays, ({ bounds }) => -distance(point, bounds));

export function matchingDisplay(displays: readonly Display[], rectangle: Rectangle): Display {
  const found = best(displays, ({ bounds }) => shared(rectangle, bounds));
  const middle = { x: rectangle.x + rectangle.width / 2, y: rectangle.y + rectangle.height / 2 };
  return shared(rectangle, found.bounds) > 0 ? found : nearestDisplay(displays, middle);
}

/** The display server counts pixels; a display keeps its corner in both measures and is scaled from there. */
export function pixelsToPoints(displays: readonly Display[], pixel: Point): Point {
  const inPixels = ({ bounds, scale }: Display): Rectangle & Size => ({
    ...bounds,
    width: bounds.width * scale,
    height: bounds.height * scale,
  });
  const { bounds, scale } = best(displays, (display) => -distance(pixel, inPixels(display)));
  return {
    x: Math.floor(bounds.x + (pixel.x - bounds.x) / scale),
    y: Math.floor(bounds.y + (pixel.y - bounds.y) / scale),
  };
}

export function createDisplays(host: Host, asks: Asks, failed: (error: unknown) => void) {
  const events = createEmitter<{ change: undefined; crossed: undefined }>(failed);
  let all: readonly Display[] = [NOWHERE];
  let pointer: Point = { x: 0, y: 0 };

  function take(displays: unknown): void {
    const now = displays as Display[];
    if (now.length === 0 || JSON.stringify(now) === JSON.stringify(all)) return;
    all = now;
    events.emit('change', undefined);
  }
  host.on('displays', ({ displays }) => take(displays));
  host.on('pointer', () => events.emit('crossed', undefined));

  return {
    take,
    all: () => all,
    primary: () => all[0] ?? NOWHERE,
    nearest: (point) => nearestDisplay(all, point),
    matching: (rectangle) => matchingDisplay(all, rectangle),
    pointer() {
      const now = asks.ask({ ask: 'pointer' });
      if (now && typeof now.x === 'number' && typeof now.y === 'number') {
        pointer = pixelsToPoints(all, { x: now.x, y: now.y });
      }
      return pointer;
    },
    composited: () => asks.ask({ ask: 'composited' })?.composited !== false,
    onChange: (listener) => events.on('change', listener),
    onPointerCrossed: (listener) => events.on('crossed', listener),
  } satisfies Displays & { take(displays: unknown): void };
}
