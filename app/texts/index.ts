import type { TextTables } from '../shared/texts';
import de from './de.json';
import en from './en.json';
import es from './es.json';
import fr from './fr.json';
import hy from './hy.json';
import id from './id.json';
import it from './it.json';
import ja from './ja.json';
import ko from './ko.json';
import ru from './ru.json';
import zh from './zh.json';

/** Every text with a key, one table a language. English stands behind all of them. */
export const MURVO_I18N: TextTables = { en, ru, hy, es, fr, de, it, ja, ko, zh, id };

export type TextKey = keyof typeof en;
