import type { TextTables } from '../shared/texts';
import de from './de.json';
import en from './en.json';
import es from './es.json';
import fr from './fr.json';
import it from './it.json';
import ru from './ru.json';

/** Every text with a key, one table a language. English stands behind all of them. */
export const MURVO_I18N: TextTables = { en, ru, es, fr, de, it };

export type TextKey = keyof typeof en;
