import type { Join } from '../core';

/** A menu, picker or panel that floats over the window. */
export interface Pop {
  /** Presses in these leave it open; usually itself and the control that opens it. */
  inside(): readonly (Element | null | undefined)[];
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
    open = null;
    closing?.close();
    return closing !== null;
  }

  const pressed = ({ target }: Event) =>
    open?.inside().some((element) => target instanceof Node && element?.contains(target));
  document.addEventListener('pointerdown', (event) => void (pressed(event) || closePops()), true);
  on('screen', closePops);
  return {
    openPop(pop) {
      closePops();
      open = pop;
    },
    closePops,
  };
};
