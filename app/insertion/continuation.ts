/** Scripts that set no blanks between words, with their own punctuation marks. */
const WITHOUT_BLANKS =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}\p{sc=Tibetan}\u3001-\u303f\uff01-\uff60]/u;
/**
 * A letter, a digit, or a mark that begins something, as in "$500" and "@Ann". Some languages open with the quotation marks
 * that others close with.
 */
const BEGINNING = /^[\p{L}\p{N}\p{Ps}\p{Pi}\p{Pf}\p{Sc}"'¿¡@#+]/u;

/** Written right behind `last`, this text would touch it. */
export function needsBlank(last: string, next: string): boolean {
  const lastWord = /\S*$/.exec(last)?.[0] ?? '';
  const firstWord = /^\S*/.exec(next)?.[0] ?? '';
  return lastWord !== '' && BEGINNING.test(next) && !WITHOUT_BLANKS.test(lastWord + firstWord);
}
