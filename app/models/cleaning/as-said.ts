import { TICS } from './tics';

/**
 * The service cleans what it writes as spoken by these very rules, and both must give the same text to the letter. So
 * their order counts, and what a letter is: no decimal digit, no underscore, no mark.
 */
const LETTER = '[\\p{L}\\p{Nl}\\p{No}]';
const NO_LETTER = '[^\\p{L}\\p{Nl}\\p{No}]';
const IN_WORD = '[\\p{L}\\p{N}_]';
const STOP = '[.!?…]';

/** Written without spaces: each sign counts as a word. The first of them end a sentence without a full stop. */
const NO_STOP_SCRIPTS = '\\u0E00-\\u0EFF\\u1000-\\u109F\\u1780-\\u17FF';
const UNSPACED = `${NO_STOP_SCRIPTS}\\u3040-\\u30FF\\u3400-\\u4DBF\\u4E00-\\u9FFF\\uF900-\\uFAFF`;
const NO_STOP_LANGUAGES = ['th', 'lo', 'km', 'my'];
const WIDE_STOP_LANGUAGES = ['zh', 'ja', 'yue'];
const TOKENS_FOR_STOP = 3;

const regex = (source: string, flags = 'gu') => new RegExp(source, flags);

const TOKEN = regex(`\\p{Nd}+|[${UNSPACED}]|(?:(?![${UNSPACED}])${LETTER})+(?:-(?:(?![${UNSPACED}])${LETTER})+)*`);
const countTokens = (text: string) => text.match(TOKEN)?.length ?? 0;

const fold = (text: string) => text.normalize('NFKC').toLowerCase().replaceAll('ё', 'е');
const codeOf = (language: string | null | undefined) => (language ?? '').trim().toLowerCase().split('-')[0] ?? '';

const PAUSES = regex(
  `^(?:${[
    'э+(?:-э+)*м*|а+(?:-а+)+|а{3,}|хм+|м{3,}|м+(?:-м+)+',
    'u+h+m*|u+m{2,}|e+r+m+|h+m+|m{3,}|e+h+m+|e{3,}|ä+h+m*|ö+h+m*|e+u+h+|h+e+u+|ı{2,}',
    'ը+|է{2,}(?:-է+)*|մ{3,}',
  ].join('|')})$`,
  'u',
);
/** Words in other languages. */
const PAUSES_EN = /^(?:u+m+|e+r+)$/;

export function isPause(token: string, language?: string | null): boolean {
  const folded = fold(token);
  return PAUSES.test(folded) || (codeOf(language) === 'en' && PAUSES_EN.test(folded));
}

const HYPHENATED = regex(`${LETTER}+(?:-${LETTER}+)*`);
/** In place of a hesitation; and of one that opened a sentence. */
const GONE = '\0';
const OPENS = '\x01';
const AFTER_OPENING = regex(`${OPENS}((?:(?!${IN_WORD}).)*)(${IN_WORD})`, 'gsu');

export function dropPauses(text: string, language?: string | null): string {
  const marked = text.replace(HYPHENATED, (word) => (isPause(word, language) ? GONE : word));
  if (marked === text) return text;
  return marked
    .replace(/,\s*\0\s*,/g, ',')
    .replace(/,\s*\0(?=\s*(?:[.!?…;:]|$))/g, '')
    .replace(/(^|[.!?…]\s+)\0[\s,.…]*/g, `$1${OPENS}`)
    .replace(/\s*\0\s*,?/g, ' ')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/ +([,.!?…;:])/g, '$1')
    .replace(AFTER_OPENING, (_, between: string, first: string) => between + first.toUpperCase())
    .replaceAll(OPENS, '')
    .trim();
}

const PASSES = 4;
/** A clause of so few words leaves no comma behind: both belonged to the tic. */
const SHORT_CLAUSE = 2;

interface TicPatterns {
  opening: RegExp;
  middle: RegExp;
  closing: RegExp;
  alone: RegExp;
}

/** Slow to build. */
const ticPatterns = new Map<string, TicPatterns>();

function ticPatternsOf(language: string): TicPatterns {
  const own = TICS.get(language);
  const key = own ? language : '';
  const known = ticPatterns.get(key);
  if (known) return known;
  const phrases = [...new Set(own ?? [...TICS.values()].flat())].sort((one, other) => other.length - one.length);
  const tic = `(?:${phrases.join('|').replaceAll(' ', '[\\s-]+')})`;
  const built = {
    opening: regex(`(^|${STOP}\\s+)${tic}\\s*,\\s*(${IN_WORD})`, 'giu'),
    middle: regex(`,\\s*${tic}\\s*,\\s*`, 'iu'),
    closing: regex(`,\\s*${tic}(?=\\s*(?:[.!?…;:]|$))`, 'giu'),
    alone: regex(`(${STOP})\\s+${tic}\\s*${STOP}+`, 'giu'),
  };
  ticPatterns.set(key, built);
  return built;
}

/** One at a time: each leaves the next with another clause before it. */
function dropMiddleTics(text: string, middle: RegExp): string {
  let left = text;
  for (let found = middle.exec(left); found; found = middle.exec(left)) {
    const before = left.slice(0, found.index);
    const clause = before.split(/[,.!?…;:]/).at(-1) ?? '';
    const joint = countTokens(clause) <= SHORT_CLAUSE ? ' ' : ', ';
    left = before + joint + left.slice(found.index + found[0].length);
  }
  return left;
}

export function dropTics(text: string, language?: string | null): string {
  const { opening, middle, closing, alone } = ticPatternsOf(codeOf(language));
  let left = text;
  for (let pass = 0; pass < PASSES; pass++) {
    const before = left;
    // Of two tics that open a sentence the second would else pass for one between commas.
    left = left.replace(opening, (_, start: string, first: string) => start + first.toUpperCase());
    left = dropMiddleTics(left, middle).replace(closing, '').replace(alone, '$1');
    if (left === before) break;
  }
  return left;
}

const WORD = regex(`${LETTER}+`);
const CUT_OFF = regex(`(?<!${LETTER})(${LETTER}+)[-‐‑–—]+,?(?=[ \\t]+${LETTER})`);
const SENTENCE_STOP = /[.!?…։。！？]/;
/** As many words people say again before they get the broken one right. */
const RESTART_ECHO = 3;
/** From there on its last letter may have been misheard. */
const LONG_FRAGMENT = 4;

interface Span {
  start: number;
  end: number;
}

/** No more than is compared: a long text may have a thousand broken words. */
const WORDS_BEFORE = regex(`(?<=((?:${LETTER}+${NO_LETTER}*){0,${RESTART_ECHO}}))`, 'uy');
const WORDS_AFTER = regex(`((?:${NO_LETTER}*${LETTER}+){0,${RESTART_ECHO + 1}})`, 'uy');

function partAt(place: number, text: string, part: RegExp): string {
  part.lastIndex = place;
  return part.exec(text)?.[1] ?? '';
}

const wordsOf = (part: string, start: number) =>
  [...part.matchAll(WORD)].map(({ 0: word, index }) => ({ word: fold(word), start: start + index }));

function isWhole(word: string, fragment: string): boolean {
  return word.startsWith(fragment) || (fragment.length >= LONG_FRAGMENT && word.startsWith(fragment.slice(0, -1)));
}

/** What the speaker took back: the broken word, and the words before it that were said again with the whole one. */
function restartAfter(text: string, fragment: string, cutOff: Span): Span | null {
  const partBefore = partAt(cutOff.start, text, WORDS_BEFORE);
  const before = wordsOf(partBefore, cutOff.start - partBefore.length);
  const [partAfter = ''] = partAt(cutOff.end, text, WORDS_AFTER).split(SENTENCE_STOP, 1);
  const after = wordsOf(partAfter, cutOff.end);
  const [next] = after;
  if (!next) return null;
  for (let echo = Math.min(before.length, after.length - 1); echo >= 0; echo--) {
    const lead = echo === 0 ? [] : before.slice(-echo);
    const start = lead[0]?.start ?? cutOff.start;
    if (SENTENCE_STOP.test(text.slice(start, cutOff.start))) continue;
    if (lead.some(({ word }, at) => word !== after[at]?.word)) continue;
    if (isWhole(after[echo]?.word ?? '', fold(fragment))) return { start, end: next.start };
  }
  return null;
}

function dropSpan(text: string, { start, end }: Span): string {
  const rest = text.slice(end);
  const wasCapital = /^\p{Lu}/u.test(text.slice(start));
  return text.slice(0, start) + (wasCapital ? capitalised(rest) : rest);
}

export function dropFalseStarts(text: string): string {
  let left = text;
  let from = 0;
  for (;;) {
    CUT_OFF.lastIndex = from;
    const found = CUT_OFF.exec(left);
    if (!found) return left;
    const cutOff = { start: found.index, end: found.index + found[0].length };
    const restart = restartAfter(left, found[1] ?? '', cutOff);
    if (restart) left = dropSpan(left, restart);
    from = restart?.start ?? cutOff.end;
  }
}

const capitalised = (text: string) => text.replace(/^\p{Ll}/u, (first) => first.toUpperCase());

const ENDS_WITHOUT_STOP = regex(`[${NO_STOP_SCRIPTS}]$`, 'u');
const ENDS_WIDE = regex(`[${UNSPACED}]$`, 'u');

function stopFor(text: string, language: string): string {
  if (NO_STOP_LANGUAGES.includes(language) || ENDS_WITHOUT_STOP.test(text)) return '';
  if (!/[\p{L}\p{N}]$/u.test(text) || countTokens(text) < TOKENS_FOR_STOP) return '';
  if (language === 'hy' || (!language && /[\u0531-\u0587]/.test(text))) return '։';
  return WIDE_STOP_LANGUAGES.includes(language) || ENDS_WIDE.test(text) ? '。' : '.';
}

/**
 * Makes a text to paste of what was heard, without an editor: no hesitations, no tics between commas, no broken words
 * that were said again, a capital at the start and a full stop at the end. Misheard words stay.
 */
export function finish(text: string, language?: string | null): string {
  const cleaned = capitalised(dropFalseStarts(dropTics(dropPauses(text, language), language)));
  return cleaned + stopFor(cleaned, codeOf(language));
}

const count = (text: string, letters: RegExp) => text.match(letters)?.length ?? 0;

/** As far as the letters alone tell it. Latin ones are written by too many. */
export function languageOf(text: string): 'hy' | 'uk' | 'ru' | null {
  const cyrillic = count(text, /[\u0400-\u04FF]/g);
  const armenian = count(text, /[\u0531-\u0587]/g);
  const latin = count(text, /[A-Za-z\u00C0-\u00FF]/g);
  if (armenian > cyrillic && armenian > latin) return 'hy';
  if (cyrillic <= latin) return null;
  return /[іїєґ]/i.test(text) ? 'uk' : 'ru';
}
