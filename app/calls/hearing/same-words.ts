/** Digits go too: "10" and "ten" are the same. */
function wordsOf(text: string): string[] {
  const plain = text
    .toLowerCase()
    .replaceAll('ё', 'е')
    .replace(/[^\p{L}\s'’-]/gu, ' ');
  return plain.split(/\s+/).flatMap((word) => word.replace(/^['’-]+|['’-]+$/g, '') || []);
}

function commonStart(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length += 1;
  return length;
}

const reversed = (word: string) => [...word].reverse().join('');

/** But for an ending, or for one letter. */
function areAlike(one: string, other: string): boolean {
  if (one === other) return true;
  const start = commonStart(one, other);
  const shorter = Math.min(one.length, other.length);
  if (shorter >= 4 && start >= Math.max(4, shorter - 2)) return true;
  const end = commonStart(reversed(one.slice(start)), reversed(other.slice(start)));
  return Math.max(one.length, other.length) - start - end <= 1;
}

/** Whether two texts in one language say the same. */
export function saysTheSame(heard: string, said: string): boolean {
  const words = wordsOf(heard);
  const left = wordsOf(said);
  const [fewer = 0, more = 0] = [words.length, left.length].sort((a, b) => a - b);
  if (fewer === 0 || more > 2 * fewer + 1) return false;
  let matches = 0;
  for (const word of words) {
    const match = left.findIndex((other) => areAlike(word, other));
    if (match < 0) continue;
    left.splice(match, 1);
    matches += 1;
  }
  return fewer <= 2 ? matches === fewer && more <= 3 : matches / fewer >= 0.65;
}
