/** One after the other: a whole book may be on the clipboard, and mostly differs in its first word. */
const wordsOf = (text: string) => text.matchAll(/\S+/g);

/** Tools take out of an address what only serves to follow people. */
function isShortened(address: string, whole: string): boolean {
  if (!/:\/\/\w/.test(address)) return false;
  let found = 0;
  for (let at = 0; at < whole.length; at++) if (whole[at] === address[found]) found += 1;
  return found === address.length;
}

/** Whether a clip is still the one that was written. Some desktops and tools tidy whatever is copied. */
export function isSameClip(found: string, written: string): boolean {
  if (found === written) return true;
  const wanted = wordsOf(written);
  for (const [word] of wordsOf(found)) {
    const [next] = wanted.next().value ?? [];
    if (next === undefined || !isSameWord(word, next)) return false;
  }
  return wanted.next().done === true;
}

const isSameWord = (word: string, wanted: string) => word === wanted || isShortened(word, wanted);
