import { html } from 'lit-html';
import type { TextKey } from '../../../texts';
import type { Sheet, View } from '../sheet';

export interface Block {
  id: string;
  /** What describes the person stands at the side; the lists they build have the room. */
  lane: 'side' | 'main';
  isWide?: boolean;
  anchor: TextKey;
  view(): View;
}

const GAP = 12;
const LANDING_MS = 1150;
const SCROLL_KEYS = ['PageDown', 'PageUp', 'Home', 'End', 'ArrowDown', 'ArrowUp', ' '];

const byId = (id: string) => document.getElementById(id);
const sectionOf = (id: string) => byId(`words-block-${id}`);
const isStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** All blocks on one page, and a bar that leads to each and tells which one is being read. */
export function createCanvas({ text, redraw, afterDrawing }: Sheet, blocks: readonly Block[]) {
  let here = '';
  /** Picked by hand: it stays while the page moves there, until the person scrolls on. */
  let isChosen = false;

  /** Lies under the words of the current anchor, whatever their length is in this language. */
  function placeIndicator() {
    const indicator = byId('words-anchor-ind');
    const anchor = document.querySelector<HTMLElement>('#words-anchors .is-on');
    if (!indicator || !anchor) return;
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = anchor;
    indicator.style.width = `${offsetWidth}px`;
    indicator.style.height = `${offsetHeight}px`;
    indicator.style.transform = `translate(${offsetLeft}px, ${offsetTop}px)`;
    // It appears in its place, and only then travels.
    requestAnimationFrame(() => indicator.classList.add('is-there'));
  }

  function go(id: string) {
    if (id === here) return;
    here = id;
    redraw();
    afterDrawing(placeIndicator);
  }

  function select(id: string) {
    const section = sectionOf(id);
    if (!section) return;
    isChosen = true;
    go(id);
    section.scrollIntoView({ block: 'start', behavior: isStill() ? 'auto' : 'smooth' });
    section.focus({ preventScroll: true });
    if (isStill()) return;
    const none = { outlineColor: 'transparent' };
    section.animate([none, { outlineColor: 'var(--focus)', offset: 0.2 }, none], LANDING_MS);
  }

  function measure() {
    const [panel, head, side] = [byId('panel-words'), byId('words-head'), byId('words-lane-side')];
    if (!panel || !head || !side) return;
    const height = Math.ceil(head.offsetHeight);
    panel.style.setProperty('--words-head', `${height}px`);
    // What does not fit scrolls with the page, or its end would be out of reach.
    side.classList.toggle('is-tall', side.scrollHeight > panel.clientHeight - height - GAP);
    placeIndicator();
  }

  /** As long as the canvas is on view. */
  function watch(): () => void {
    isChosen = false;
    const tops = new Map<Element, IntersectionObserverEntry>();
    const reading = new IntersectionObserver(
      (entries) => {
        for (const entry of entries) tops.set(entry.target, entry);
        const [first] = [...tops.values()]
          .filter(({ isIntersecting }) => isIntersecting)
          .sort((one, other) => one.boundingClientRect.top - other.boundingClientRect.top);
        if (first && !isChosen) go(first.target.id.replace('words-block-', ''));
      },
      { rootMargin: '-12% 0px -60% 0px' },
    );
    // The side lane is always in sight.
    for (const { id, lane } of blocks) {
      const section = lane === 'main' && sectionOf(id);
      if (section) reading.observe(section);
    }
    let frame = 0;
    const sizes = new ResizeObserver(() => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(measure);
    });
    for (const id of ['panel-words', 'words-anchors', 'words-lane-side']) {
      const element = byId(id);
      if (element) sizes.observe(element);
    }
    return () => {
      reading.disconnect();
      sizes.disconnect();
      cancelAnimationFrame(frame);
    };
  }

  const release = () => {
    isChosen = false;
  };
  const passively = { handleEvent: release, passive: true };

  const lane = (name: Block['lane']) => html`
    <div id="words-lane-${name}" class="words-lane">
      ${blocks
        .filter((block) => block.lane === name)
        .map(
          ({ id, isWide, view }) => html`
            <section id="words-block-${id}" class="words-block ${isWide ? 'is-wide' : ''}" tabindex="-1">${view()}</section>`,
        )}
    </div>`;

  return {
    watch,
    view: () => html`
      <div id="words-canvas" @wheel=${passively} @touchmove=${passively}
        @keydown=${({ key }: KeyboardEvent) => void (SCROLL_KEYS.includes(key) && release())}>
        <header id="words-head" class="line-of">
          <h1>${text('navWords')}</h1>
          <nav id="words-anchors" class="seg" aria-label=${text('navWords')}>
            <i id="words-anchor-ind" aria-hidden="true"></i>
            ${blocks.map(
              ({ id, anchor }) => html`
                <button class=${id === here ? 'is-on' : ''} aria-current=${id === here} data-go=${id} @click=${() => select(id)}>${text(anchor)}</button>`,
            )}
          </nav>
        </header>
        <div class="words-lanes">${lane('side')}${lane('main')}</div>
      </div>`,
  };
}
