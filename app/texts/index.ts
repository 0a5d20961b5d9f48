import type { TextTables } from '../shared/texts';
import en from './en.json';
import ru from './ru.json';

/** Every text with a key, one table a language. English stands behind all of them. */
export const MURVO_I18N: TextTables = { en, ru };

export type TextKey = keyof typeof en;
