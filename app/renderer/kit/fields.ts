/** Whatever takes text or a choice from the keyboard. */
export const FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable=false])';

/** A letter that is still being composed is no press of Enter yet, and with Shift it is a new line. */
export function onEnter(event: KeyboardEvent, run: () => unknown): void {
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
  event.preventDefault();
  run();
}
