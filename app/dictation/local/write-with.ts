/** As the service sends them and the file holds them. */
export interface LocalWords {
  /** Spelled the person's way. */
  readonly terms: readonly string[];
  readonly banned: readonly string[];
  /** Names the version of the banned words that the swaps are for. */
  readonly banned_key: string;
  /** What is written in place of a word that the person never uses; empty: nothing. */
  readonly swaps: readonly (readonly [from: string, to: string])[];
  /** Whose they are; see `ownerOf`. Files of older versions do not say. */
  readonly owner?: string;
}

export const NO_WORDS: LocalWords = { terms: [], banned: [], banned_key: '', swaps: [] };

interface Rule {
  written: ReadonlyMap<string, string>;
  found: RegExp;
}

const OUTSIDE = '[^\\p{L}\\p{N}]';
const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

/** One pattern for all: with a pattern a word, a long dictionary would hold up every text. */
function ruleFor(pairs: LocalWords['swaps']): Rule | null {
  const written = new Map<string, string>();
  for (const [from, to] of pairs) {
    const key = from.toLowerCase();
    if (key && !written.has(key)) written.set(key, to);
  }
  if (written.size === 0) return null;
  const keys = [...written.keys()].sort((one, other) => other.length - one.length).map(escaped);
  return { written, found: new RegExp(`(^|${OUTSIDE})(${keys.join('|')})(?=$|${OUTSIDE})`, 'giu') };
}

const rules = new WeakMap<LocalWords, (Rule | null)[]>();

function rulesFor(words: LocalWords): (Rule | null)[] {
  const known = rules.get(words);
  if (known) return known;
  const terms = words.terms.filter((term) => term.length > 1).map((term) => [term, term] as const);
  const made = [ruleFor(words.swaps), ruleFor(terms)];
  rules.set(words, made);
  return made;
}

const applied = (rule: Rule, text: string) =>
  text.replace(
    rule.found,
    (match, before: string, word: string) =>
      before + (rule.written.get(word.toLowerCase()) ?? match.slice(before.length)),
  );

/** The text with the person's own words, and otherwise as it was heard. */
export function writeWith(words: LocalWords, text: string): string {
  return rulesFor(words)
    .reduce((written, rule) => (rule ? applied(rule, written) : written), text)
    .replace(/\s+([,.!?;:])/g, '$1')
    .replace(/\s{2,}/g, ' ')
    .trim()
    .replace(/^./su, (first) => first.toUpperCase());
}
