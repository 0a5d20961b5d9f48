import type { VoiceCard } from './state';

/**
 * Writes by fixed rules: no language model, nothing made up. A tone only swaps or drops words of these lists.
 */
export interface Manner {
  tone: string;
  audience: string;
  /** The lists below are English; "er" and "um" are proper words elsewhere. */
  english: boolean;
  /** The words the person taught: how to spell them, and which never to write. */
  dictionary: string[];
  banned: string[];
  card: VoiceCard | null;
}

const FILLERS = ['um', 'uh', 'uhm', 'erm', 'er', 'hmm'];
const SOFTENERS = ['maybe', 'perhaps', 'i think', 'i guess', 'kind of', 'sort of', 'just', 'possibly'];
const PADDING = ['really', 'very', 'basically', 'actually', 'literally', 'simply', 'quite'];

const CONTRACTIONS: [string, string][] = [
  ['do not', "don't"],
  ['does not', "doesn't"],
  ['did not', "didn't"],
  ['is not', "isn't"],
  ['are not', "aren't"],
  ['was not', "wasn't"],
  ['cannot', "can't"],
  ['could not', "couldn't"],
  ['would not', "wouldn't"],
  ['should not', "shouldn't"],
  ['will not', "won't"],
  ['have not', "haven't"],
  ['has not', "hasn't"],
  ['i am', "i'm"],
  ['i have', "i've"],
  ['i will', "i'll"],
  ['you are', "you're"],
  ['we are', "we're"],
  ['we will', "we'll"],
  ['they are', "they're"],
  ['it is', "it's"],
  ['that is', "that's"],
  ['let us', "let's"],
];

/** Without those that are words of their own as well: march, may. */
const NAMES =
  'Monday Tuesday Wednesday Thursday Friday Saturday Sunday January February April June July August September October November December'.split(
    ' ',
  );

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

/** Replaces whole words and phrases, the longest first. */
function swap(text: string, pairs: [string, string][]): string {
  if (pairs.length === 0) return text;
  const known = new Map(pairs.map(([from, to]) => [from.toLowerCase(), to]));
  const keys = [...known.keys()].sort((one, other) => other.length - one.length).map(escaped);
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])(?:${keys.join('|')})(?![\\p{L}\\p{N}])`, 'giu');
  return text.replace(pattern, (found) => known.get(found.toLowerCase()) ?? found);
}

const drop = (text: string, words: string[]) =>
  swap(
    text,
    words.map((word) => [word, '']),
  );

/** To spell each word as it stands in the list. */
const pairsOf = (words: string[]): [string, string][] => words.map((word) => [word, word]);

const TONES: Record<string, (text: string) => string> = {
  formal: (text) =>
    swap(
      text,
      CONTRACTIONS.map(([long, short]) => [short, long]),
    ),
  casual: (text) => swap(text, CONTRACTIONS),
  warm: (text) => swap(text, CONTRACTIONS).replace(/\.$/, '!'),
  firm: (text) => drop(text, SOFTENERS),
  concise: (text) => drop(text, [...SOFTENERS, ...PADDING]),
};

const AUDIENCE_TONES: Record<string, string> = {
  boss: 'formal',
  client: 'formal',
  official: 'formal',
  friend: 'casual',
  family: 'casual',
  partner: 'warm',
};

function toneOf({ tone, audience, card }: Manner): string {
  if (tone === 'my_voice' && card) {
    const { formality = 3, verbosity = 3, warmth = 3 } = card.axes;
    if (formality >= 4) return 'formal';
    if (verbosity <= 2) return 'concise';
    if (warmth >= 4) return 'warm';
    return formality <= 2 ? 'casual' : 'none';
  }
  return tone === 'none' || tone === '' ? (AUDIENCE_TONES[audience] ?? 'none') : tone;
}

/** Spaces, capitals and nothing else. */
function tidy(text: string): string {
  return text
    .trim()
    .replace(/\s+([,.!?;:])/g, '$1')
    .replace(/[^\S\n]{2,}/g, ' ')
    .replace(/(?<![\p{L}\p{N}])i(?=$|['\s.,!?;:])/gu, 'I')
    .replace(/(^|[.!?]\s+|\n)(\p{Ll})/gu, (_, before: string, letter: string) => before + letter.toUpperCase());
}

const asks =
  /^(?:(?:um|uh|er|so|and|but|well) )*(?:who|what|when|where|why|how|which|do|does|did|is|are|can|could|would|will|shall|should|may)\b/i;

/** Closes what a recogniser heard between two pauses. */
const sentence = (line: string) => line.trim() && `${line.trim()}${asks.test(line.trim()) ? '?' : '.'}`;

export const looksEnglish = (text: string) => /\b(the|and|you|this|that|with|are|for|i'm|it's|don't)\b/i.test(text);

/** What was heard, a line a stretch of speech, as sentences. */
export const punctuate = (lines: string[]) => tidy(lines.map(sentence).filter(Boolean).join(' '));

export function write(heard: string, manner: Manner): string {
  const text = manner.english ? swap(heard, pairsOf(NAMES)) : heard;
  if (manner.tone === 'verbatim') return tidy(text);
  const clean = manner.english ? drop(text, FILLERS) : text;
  const shaped = (manner.english && TONES[toneOf(manner)]?.(clean)) || clean;
  return tidy(swap(drop(shaped, manner.banned), pairsOf(manner.dictionary)));
}
