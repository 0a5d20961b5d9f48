const WORDS = /[\p{L}\p{N}]+/gu;
/** Written without blanks between the words. */
const CHINESE_OR_JAPANESE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;
const SHORT = 2;
const MOST = 0.6;

export const words = (text: string): string[] =>
  (text.toLowerCase().normalize('NFKC').match(WORDS) ?? []).flatMap((word) =>
    CHINESE_OR_JAPANESE.test(word) ? [...word] : [word.replaceAll('ё', 'е')],
  );

/** Without headphones the microphone hears the other side too, and the voice that reads their translation aloud. */
export function echoOf(text: string, others: readonly string[]): boolean {
  const line = words(text);
  if (line.length === 0) return false;
  return others.some((other) => {
    const theirs = new Set(words(other));
    const known = line.filter((word) => theirs.has(word)).length;
    return line.length <= SHORT ? known === line.length : known >= line.length * MOST;
  });
}
