import { html, nothing } from 'lit-html';

export interface LongListPorts {
  /** About as high as one row. */
  rowHeight: number;
  redraw(): void;
}

/**
 * A long list is drawn as far as the person has got, and two screens at first. What follows keeps its room, so that the scrollbar
 * is right from the start: `<div @scroll=${list.scrolled}>${rows.slice(0, list.drawn()).map(…)}${list.rest(rows.length)}</div>`
 */
export function createLongList({ rowHeight, redraw }: LongListPorts) {
  const twoScreens = () => Math.ceil((2 * innerHeight) / rowHeight);
  let reached = 0;
  const drawn = () => Math.max(reached, twoScreens());

  function look(scroller: Element) {
    const rest = scroller.querySelector('.rest');
    if (!rest) return;
    const { bottom, height } = scroller.getBoundingClientRect();
    if (rest.getBoundingClientRect().top > bottom + height) return;
    reached = drawn() + twoScreens();
    redraw();
    // Whoever pulls the scrollbar to the end is still far ahead.
    requestAnimationFrame(() => look(scroller));
  }

  return {
    scrolled: ({ currentTarget }: Event) => void (currentTarget instanceof Element && look(currentTarget)),
    /** How many rows there are to draw. */
    drawn,
    rest: (length: number) =>
      length > drawn()
        ? html`<div class="rest" .style=${`height: ${(length - drawn()) * rowHeight}px`}></div>`
        : nothing,
    /** Another list stands there now. */
    begin() {
      reached = 0;
    },
  };
}
