const TOP = 1;
const LEFT = 2;
const RIGHT = 4;
const BOTTOM = 8;

const CURSORS: Record<number, string> = {
  [TOP]: 'ns-resize',
  [BOTTOM]: 'ns-resize',
  [LEFT]: 'ew-resize',
  [RIGHT]: 'ew-resize',
  [TOP | LEFT]: 'nwse-resize',
  [BOTTOM | RIGHT]: 'nwse-resize',
  [TOP | RIGHT]: 'nesw-resize',
  [BOTTOM | LEFT]: 'nesw-resize',
};

/** A press that goes no further is a click, and two of them reach the page's title bar as a double click. */
const DRAG_FROM = 4;

/** A page that draws a shadow round its card says in --window-edge how far from the window's edge the card begins. */
function edgesAt({ clientX: x, clientY: y }: MouseEvent): number {
  const told = Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--window-edge'));
  const width = Number.isNaN(told) ? 6 : told;
  const across = x < width ? LEFT : x >= innerWidth - width ? RIGHT : 0;
  const down = y < width ? TOP : y >= innerHeight - width ? BOTTOM : 0;
  return across | down;
}

function inDragRegion(target: EventTarget | null): boolean {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue('-webkit-app-region');
    if (region === 'drag' || region === 'no-drag') return region === 'drag';
  }
  return false;
}

/** A window without a system frame is moved by its page's drag regions and resized by its edges. `drag(0)` moves. */
export function startFrame(drag: (edges: number) => void): void {
  let pressed: MouseEvent | null = null;
  let cursor = '';

  window.addEventListener(
    'mousedown',
    (event) => {
      pressed = null;
      if (event.button !== 0) return;
      const edges = edgesAt(event);
      if (edges) {
        event.preventDefault();
        event.stopImmediatePropagation();
        drag(edges);
      } else if (inDragRegion(event.target)) pressed = event;
    },
    true,
  );
  window.addEventListener(
    'mousemove',
    (event) => {
      if (pressed && event.buttons !== 1) pressed = null;
      if (pressed) {
        if (Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY) < DRAG_FROM) return;
        pressed = null;
        drag(0);
        return;
      }
      const wanted = event.buttons === 0 ? (CURSORS[edgesAt(event)] ?? '') : cursor;
      if (wanted !== cursor) {
        cursor = wanted;
        document.documentElement.style.cursor = cursor;
      }
    },
    { capture: true, passive: true },
  );
}
