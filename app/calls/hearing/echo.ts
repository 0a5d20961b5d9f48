import type { CallLine } from '../../shared/calls';

const WORDS = /[\p{L}\p{N}]+/gu;
/** Written without blanks between the words. */
const CHINESE_OR_JAPANESE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;
const SHORT = 2;
const MOST = 0.6;

/** An echo begins no sooner than what it repeats, and ends soon after it. The pieces of both are cut a little differently. */
const SOONER_S = 0.4;
const LATER_S = 0.5;
/** By then a translation has been read aloud. */
const READ_WITHIN_S = 8;
/** Nobody listens to the microphone meanwhile: no more than the end of it can be heard there. */
const LONGEST_END_S = 1;

const words = (text: string): string[] =>
  (text.toLowerCase().normalize('NFKC').match(WORDS) ?? []).flatMap((word) =>
    CHINESE_OR_JAPANESE.test(word) ? [...word] : [word.replaceAll('ё', 'е')],
  );

function repeats(text: string, other: string): boolean {
  const line = words(text);
  const theirs = new Set(words(other));
  const known = line.filter((word) => theirs.has(word)).length;
  return line.length > 0 && known >= line.length * (line.length <= SHORT ? 1 : MOST);
}

/**
 * Without headphones the microphone hears the other side too, and the voice that reads their translation aloud. `lines`:
 * the call's, in order.
 */
export function isEcho(
  { text, at, end }: Pick<CallLine, 'text' | 'at' | 'end'>,
  lines: readonly Omit<CallLine, 'id'>[],
  isReadAloud: boolean,
): boolean {
  const others = lines.filter(({ me }) => !me);
  const heard: string[] = [];
  let until = at + SOONER_S;
  for (const line of others) {
    // Behind a pause they answer, maybe with the same words.
    if (line.end < at || line.at > Math.min(until, end)) continue;
    heard.push(line.text);
    until = Math.max(until, line.end);
  }
  if (end <= until + LATER_S && repeats(text, heard.join(' '))) return true;
  const read = others.filter((line) => line.at <= at + SOONER_S && line.end >= at - READ_WITHIN_S);
  return isReadAloud && end - at <= LONGEST_END_S && read.some(({ trans = '' }) => repeats(text, trans));
}
