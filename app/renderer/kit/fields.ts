/** Whatever takes text or a choice from the keyboard. */
export const FIELDS = 'input, textarea, select, [contenteditable]:not([contenteditable=false])';
