import type { Join } from '../core';

/** A menu, picker or panel that floats over the window. */
export interface Pop {
  /** The control that opened it: presses on it are its own, and the focus goes back to it. */
  opener: HTMLElement | null;
  /** Presses in here leave it open. */
  panel(): Element | null | undefined;
  close(): void;
}

declare module '../core' {
  interface U2 {
    /** Tells that a pop-up is open now, after closing the one that was. */
    openPop(pop: Pop): void;
    /** Tells whether there was one to close. */
    closePops(): boolean;
  }
}

/** One pop-up at a time. A press elsewhere, Escape and a switch of screens close it. */
export const joinPops: Join<'openPop' | 'closePops'> = ({ on }) => {
  let open: Pop | null = null;

  function closePops(): boolean {
    const closing = open;
    if (!closing) return false;
    open = null;
    const hadFocus = closing.panel()?.contains(document.activeElement);
    closing.close();
    if (hadFocus) closing.opener?.focus();
    return true;
  }

  const isInside = (target: EventTarget | null) =>
    target instanceof Node && (open?.opener?.contains(target) || open?.panel()?.contains(target));
  document.addEventListener('pointerdown', ({ target }) => void (isInside(target) || closePops()), true);
  on('screen', closePops);
  return {
    openPop(pop) {
      closePops();
      open = pop;
    },
    closePops,
  };
};
