import type { Join } from '../u2';

/** A menu, picker or panel that floats over the window. */
export interface Pop {
  /** The control that opened it: presses on it are its own, and the focus goes back to it. */
  opener: HTMLElement | null;
  /** Presses in here leave it open. */
  panel(): Element | null | undefined;
  close(): void;
}

/** A button with a menu or a panel of its own. */
export interface PopButton {
  isOpen(): boolean;
  /** For a press of the button. Tells whether the pop-up is open now. */
  toggle(event: Event): boolean;
}

declare module '../u2' {
  interface U2 {
    /** `redraw` runs after each change. */
    makePop(options: Pick<Pop, 'panel'> & { redraw(): void }): PopButton;
    /** Tells that a pop-up is open now, after closing the one that was. */
    openPop(pop: Pop): void;
    /** Tells whether there was one to close. */
    closePops(): boolean;
    /** Closes the one whose control stands in there. */
    closePopsOf(area: Element): void;
  }
}

/** One pop-up at a time. A press elsewhere, the focus going elsewhere, Escape and a switch of screens close it. */
export const joinPops: Join<'makePop' | 'openPop' | 'closePops' | 'closePopsOf'> = ({ on }) => {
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

  function openPop(pop: Pop) {
    closePops();
    open = pop;
  }

  const isInside = (target: EventTarget | null) =>
    target instanceof Node && (open?.opener?.contains(target) || open?.panel()?.contains(target));
  const leave = ({ target }: Event) => void (isInside(target) || closePops());
  document.addEventListener('pointerdown', leave, true);
  document.addEventListener('focusin', leave);
  on('screen', closePops);

  return {
    makePop({ panel, redraw }) {
      let isOpen = false;
      const set = (next: boolean) => {
        isOpen = next;
        redraw();
      };
      return {
        isOpen: () => isOpen,
        toggle({ currentTarget }) {
          const opener = currentTarget instanceof HTMLElement ? currentTarget : null;
          if (isOpen) closePops();
          else {
            openPop({ opener, panel, close: () => set(false) });
            set(true);
          }
          return isOpen;
        },
      };
    },
    openPop,
    closePops,
    closePopsOf: (area) => void (open?.opener && area.contains(open.opener) && closePops()),
  };
};
