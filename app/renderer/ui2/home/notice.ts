const SHOWN_MS = 4600;
/** A long one takes its time to be read. */
const SHOWN_A_LETTER_MS = 60;

/** The line under the resting wave that says what went wrong; a new one takes the place of the last. */
export function createNoticeLine(redraw: () => void) {
  let text = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  function drop() {
    clearTimeout(timer);
    text = '';
  }

  return {
    text: () => text,
    drop,
    show(next: string) {
      drop();
      text = next;
      timer = setTimeout(
        () => {
          drop();
          redraw();
        },
        Math.max(SHOWN_MS, next.length * SHOWN_A_LETTER_MS),
      );
      redraw();
    },
  };
}
