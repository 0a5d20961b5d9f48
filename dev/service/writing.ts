/** Makes a sentence of each stretch of speech. The words stay as they were heard. */
export function tidy(lines: string[]): string {
  const sentences = lines.map((line) => {
    const words = line
      .trim()
      .split(/\s+/)
      .map((word) => (/^i('|$)/.test(word) ? `I${word.slice(1)}` : word))
      .join(' ');
    return words && `${words.charAt(0).toUpperCase()}${words.slice(1)}.`;
  });
  return sentences.filter(Boolean).join(' ');
}
