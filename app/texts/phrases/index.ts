import type { PhraseTables } from '../../shared/texts';
import en from './en.json';

/** Texts keyed by their Russian phrase, which is also what a Russian window shows. */
export const U2_STR: PhraseTables = { en };
