import type { TextTables } from '../../shared/texts';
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

/** Texts keyed by their Russian phrase, which is also what a Russian window shows, but where a number changes it. */
export const U2_STR: TextTables = { en, ru, hy, es, fr, de, it, ja, ko, zh, id };
