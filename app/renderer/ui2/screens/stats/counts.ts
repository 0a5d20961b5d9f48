import type { Activity, HistoryEntry } from '../../../../shared/journal';
import { localDate } from '../../../kit/day';

const FILLERS = [
  ...['эм', 'эмм', 'э', 'ээ', 'эээ', 'мм', 'ммм', 'ну', 'типа', 'короче', 'как бы', 'это самое', 'так сказать'],
  ...['в общем', 'значит', 'um', 'uh', 'uhm', 'erm', 'er', 'hmm', 'you know', 'i mean'],
];
const SLIPS = [
  ...['ой нет', 'ой, нет', 'нет, вернее', 'вернее', 'точнее', 'то есть', 'в смысле', 'ой'],
  ...['no wait', 'sorry, i mean', 'i mean', 'actually no'],
];
const STOP = new Set(
  (
    'и в на с что это я не а но по к у за из то как мы ты он она они вы же бы ли ' +
    'the a an to of and in on for is it i you we that this be with'
  ).split(' '),
);

const SHORTEST = 3;
const LONGEST = 5;
/** Said in fewer dictations, a phrase tells nothing. */
const FREQUENT = 3;

export interface PeriodCounts {
  /** Said, and not written any more. */
  fillers: number;
  /** Said as words, written as digits. */
  digits: number;
  translated: number;
  /** Uses of words from the dictionary. */
  dict: number;
  slips: number;
  banned: number;
}

export interface FrequentPhrase {
  text: string;
  /** In how many dictations it stands, and in how many spoken languages. */
  times: number;
  languages: number;
}

/** Those of the period's days, in the person's own calendar. */
export const inPeriod = (entries: readonly HistoryEntry[], { start, end }: Pick<Activity, 'start' | 'end'>) =>
  entries.filter(({ created_at }) => {
    const day = localDate(new Date(created_at));
    return day >= start && day <= end;
  });

/** Apostrophes and hyphens stay inside of words. */
export const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s'-]+/gu, ' ')
    .split(/\s+/)
    .filter(Boolean);

const patterns = new Map<string, RegExp>();

function patternOf(phrase: string): RegExp {
  const known = patterns.get(phrase);
  if (known) return known;
  const literal = phrase.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])${literal}(?![\\p{L}\\p{N}])`, 'giu');
  patterns.set(phrase, pattern);
  return pattern;
}

/** How often a phrase stands in a text by itself, not as a part of longer words. */
export const countIn = (text: string, phrase: string) => (phrase ? (text.match(patternOf(phrase))?.length ?? 0) : 0);

/** Looking for many phrases in one text: most of them are not in it at all. */
function counterOf(text = '') {
  const folded = text.toLowerCase();
  return (phrase: string) => (folded.includes(phrase.toLowerCase()) ? countIn(text, phrase) : 0);
}

const sum = (values: readonly number[]) => values.reduce((all, value) => all + value, 0);
const numbersIn = (text = '') => text.match(/[0-9]+(?:[.,:][0-9]+)*/g)?.length ?? 0;

function isTranslated({ source_lang, target_lang }: HistoryEntry): boolean {
  const written = (target_lang ?? '').toLowerCase();
  return written !== '' && written !== 'hy' && written !== (source_lang ?? '').toLowerCase();
}

/** What the writer did for the person, found by comparing what was said with what was written. */
export function periodDid(
  entries: readonly HistoryEntry[],
  dictionary: readonly string[],
  banned: readonly string[],
): PeriodCounts {
  const texts = entries.map(({ raw_text, final_text }) => ({
    said: counterOf(raw_text),
    written: counterOf(final_text),
  }));
  const removed = (phrases: readonly string[]) =>
    sum(
      texts.map(({ said, written }) =>
        sum(
          phrases.map((phrase) => {
            const before = said(phrase);
            return before > 0 ? Math.max(0, before - written(phrase)) : 0;
          }),
        ),
      ),
    );
  return {
    fillers: removed(FILLERS),
    digits: sum(entries.map(({ raw_text, final_text }) => Math.max(0, numbersIn(final_text) - numbersIn(raw_text)))),
    translated: entries.filter(isTranslated).length,
    dict: sum(texts.map(({ written }) => sum(dictionary.map(written)))),
    slips: removed(SLIPS),
    banned: removed(banned),
  };
}

const tells = (word: string) => word.length > 2 && !STOP.has(word);

/** Runs of three to five words that are more than small words, each once. */
function phrasesIn(words: readonly string[]): Set<string> {
  const phrases = new Set<string>();
  for (const at of words.keys()) {
    let phrase = '';
    let telling = 0;
    for (const [index, word] of words.slice(at, at + LONGEST).entries()) {
      phrase += index === 0 ? word : ` ${word}`;
      if (tells(word)) telling += 1;
      if (index + 1 >= SHORTEST && telling > 1) phrases.add(phrase);
    }
  }
  return phrases;
}

/** What was said in the most dictations; of equals the longer one, then the one that came first. */
export function periodPhrase(entries: readonly HistoryEntry[]): FrequentPhrase | null {
  const texts = entries.map(({ final_text }) => wordsOf(final_text ?? ''));
  const tally = new Map<string, number>();
  for (const words of texts) {
    for (const phrase of phrasesIn(words)) tally.set(phrase, (tally.get(phrase) ?? 0) + 1);
  }
  const length = (phrase: string) => phrase.split(' ').length;
  let best = { text: '', times: FREQUENT };
  for (const [text, times] of tally) {
    if (times > best.times || (times === best.times && length(text) > length(best.text))) best = { text, times };
  }
  if (!best.text) return null;
  const holds = (words: readonly string[] = []) => ` ${words.join(' ')} `.includes(` ${best.text} `);
  const spoken = entries.filter((_, at) => holds(texts[at])).map(({ source_lang }) => source_lang?.toLowerCase());
  return { ...best, languages: new Set(spoken.filter(Boolean)).size };
}
