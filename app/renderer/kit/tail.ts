const NEAR_PX = 40;

/**
 * Keeps the end of a growing box in sight, unless the person has scrolled away from it. The box holds one element with all it
 * shows: `<div ${ref(tail.follow)} @scroll=${tail.scrolled}><div>…</div></div>`
 */
export function createTail() {
  let box: HTMLElement | undefined;
  let isAtEnd = true;
  /** As high as the content was at the last look: a scroll is told late, and more may have come by then. */
  let height = 0;
  const sizes = new ResizeObserver(showEnd);

  function showEnd() {
    if (!box) return;
    height = box.scrollHeight;
    if (isAtEnd) box.scrollTo(0, height);
  }
  function setAtEnd(yes: boolean) {
    isAtEnd = yes;
    // Only who reads further up must be held where they are when something above them goes.
    if (box) box.style.overflowAnchor = yes ? 'none' : 'auto';
  }

  return {
    follow(element?: Element) {
      sizes.disconnect();
      box = element instanceof HTMLElement ? element : undefined;
      for (const one of box ? [box, ...box.children] : []) sizes.observe(one);
      setAtEnd(true);
    },
    scrolled() {
      if (box) setAtEnd(height - box.scrollTop - box.clientHeight < NEAR_PX);
    },
    toEnd() {
      setAtEnd(true);
      showEnd();
    },
  };
}
