const NEAR_PX = 40;

/**
 * Keeps the end of a growing box in sight, unless the person has scrolled away from it. The box counts from its end, so
 * whatever changes its height elsewhere does not move it (`.tail`), and holds one element with all it shows:
 * `<div class="tail" ${ref(tail.follow)} @scroll=${tail.scrolled}><div>…</div></div>`
 */
export function createTail() {
  let box: HTMLElement | undefined;

  function scrolled() {
    // Only who reads further up must be held where they are when something comes below.
    if (box) box.style.overflowAnchor = box.scrollTop > -NEAR_PX ? 'none' : 'auto';
  }

  return {
    follow(element?: Element) {
      box = element instanceof HTMLElement ? element : undefined;
      scrolled();
    },
    scrolled,
    toEnd: () => box?.scrollTo(0, 0),
  };
}
