const MOST = 8;
const LONG = 7;

/** Names, numbers and long words: what the dictionary may be worth being told of. */
export function unusualWords(text: string, known: readonly string[]): string[] {
  const words = text.split(/[^\p{L}\p{N}'’-]+/u).filter((word) => {
    const first = [...word][0] ?? '';
    return word.length > 2 && (word.length > LONG || first === first.toUpperCase());
  });
  return [...new Set(words)].filter((word) => !known.includes(word)).slice(0, MOST);
}
