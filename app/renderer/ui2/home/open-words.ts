import type { U2 } from '../u2';

const FIELD_THERE_MS = 120;

/** The screen of words, at the field for a new one. */
export const openWords = (u2: U2) => (field: string) => {
  u2.show('words');
  setTimeout(() => {
    const element = document.getElementById(field);
    element?.scrollIntoView({ block: 'center' });
    element?.focus();
  }, FIELD_THERE_MS);
};
