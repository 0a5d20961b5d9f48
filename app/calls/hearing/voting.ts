import { baseOf } from './letters';

export interface VoterPorts {
  /** The person's own language. It never votes, and is always believed. */
  target: string;
  /** The languages that the person uses. */
  known: readonly string[];
  /** That of their last call; empty: none. */
  last: string;
  /** How much of a text is written in a language's own letters, from 0 to 1. */
  inLetters(language: string, text: string): number;
  log(line: string): void;
}

export interface Vote {
  /** The line, which a later hearing of it votes for instead. Left out: a line of its own. */
  id?: number | string | null;
  lang: string;
  text: string;
  seconds: number;
  /** Several lines that were heard as one. Each of them has voted already. */
  long?: boolean;
}

/** A language settles the call with this score, so far ahead of the next one, by so many lines. */
const SETTLE_SCORE = 2;
const SETTLE_LEAD = 0.5;
const SETTLE_VOTES = 2;
/** Before that its lines are believed from this score on. */
const VOICE_SCORE = 1.5;

/** A line counts by its length, between these two. */
const FULL_VOTE_S = 2.5;
const LEAST_WEIGHT = 0.5;
const MOST_WEIGHT = 1.5;
const LONG_WEIGHT = 2;
/** Head starts, for a language that was heard at all. */
const KNOWN_BONUS = 1;
const LAST_BONUS = 1.5;

/** Shorter ones are misnamed too often. */
const LEAST_S = 1.2;
const LEAST_WORDS = 2;
const LEAST_LONG_WORDS = 3;
const LEAST_IN_LETTERS = 0.6;

/** So many lines of a call are kept from the voice at most. */
const MOST_HELD = 3;

const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/gu;

/** Two signs of a script without spaces make a word. */
function wordsIn(text: string): number {
  const spaced = text.split(/\s+/).filter(Boolean).length;
  return Math.max(spaced, Math.floor((text.match(UNSPACED)?.length ?? 0) / 2));
}

export type Voter = ReturnType<typeof createVoter>;

/**
 * Settles which language a call is in. The service misnames a short phrase now and then, but seldom twice alike: so the
 * lines decide together, and until then only few of them are kept from the voice.
 */
export function createVoter({ target, known, last, inLetters, log }: VoterPorts) {
  const own = baseOf(target);
  const lastCall = baseOf(last) === own ? '' : baseOf(last);
  const bonuses = new Map<string, number>();
  for (const language of known) {
    const base = baseOf(language);
    if (!['', 'auto', 'same', own].includes(base)) bonuses.set(base, KNOWN_BONUS);
  }
  if (lastCall) bonuses.set(lastCall, LAST_BONUS);

  /** By line, the newest last. */
  const votes = new Map<number | string | symbol, { lang: string; weight: number }>();
  const stretches = new Map<string, number>();
  const held = new Set<number | string>();
  let isOpen = false;
  let settled = '';

  const countOf = (lang: string) => [...votes.values()].filter((vote) => vote.lang === lang).length;

  /** Every language that was heard, the leading one first. */
  function standing() {
    const scores = new Map<string, number>();
    const add = (lang: string, score: number) => scores.set(lang, (scores.get(lang) ?? 0) + score);
    for (const { lang, weight } of votes.values()) add(lang, weight);
    for (const [lang, weight] of stretches) add(lang, weight);
    return [...scores]
      .map(([lang, score]) => ({ lang, score: score + (bonuses.get(lang) ?? 0), votes: countOf(lang) }))
      .sort((a, b) => b.score - a.score);
  }

  const scoreOf = (lang: string) => standing().find((row) => row.lang === lang)?.score ?? 0;

  function settle(): void {
    const rows = standing();
    const [top, ...others] = rows;
    if (!top || top.score < SETTLE_SCORE || top.score - (others[0]?.score ?? 0) < SETTLE_LEAD) return;
    const byLines = top.votes >= SETTLE_VOTES && others.every((other) => other.votes < top.votes);
    if (!byLines && top.lang !== lastCall) return;
    settled = top.lang;
    const told = rows.map((row) => `${row.lang} ${row.score.toFixed(1)}/${row.votes}`).join(', ');
    log(`calls auto: the call is in «${settled}» (${told})`);
  }

  function isVote(lang: string, { text, seconds, long }: Vote): boolean {
    if (!lang || lang === own || wordsIn(text) < (long ? LEAST_LONG_WORDS : LEAST_WORDS)) return false;
    return (long || seconds >= LEAST_S) && inLetters(lang, text) >= LEAST_IN_LETTERS;
  }

  function believes(language: string): boolean {
    const lang = baseOf(language);
    if (lang === own || settled) return lang === own || lang === settled;
    return scoreOf(lang) >= VOICE_SCORE && (bonuses.has(lang) || countOf(lang) >= SETTLE_VOTES);
  }

  /** A line votes once, with what was heard in it last: that may also be nothing worth a vote. */
  function voteForLine(line: number | string | symbol, lang: string, { seconds }: Vote, counted: boolean): void {
    votes.delete(line);
    if (!counted) return;
    votes.set(line, { lang, weight: Math.max(LEAST_WEIGHT, Math.min(MOST_WEIGHT, seconds / FULL_VOTE_S)) });
  }

  return {
    /** One hearing. `settled` is empty until the votes agree; from then on nothing changes any more. */
    vote(given: Vote): { settled: string; lang: string; counted: boolean; score: number } {
      const lang = baseOf(given.lang);
      if (settled) return { settled, lang, counted: false, score: scoreOf(lang) };
      const counted = isVote(lang, given);
      if (!given.long) voteForLine(given.id ?? Symbol(), lang, given, counted);
      else if (counted) stretches.set(lang, (stretches.get(lang) ?? 0) + LONG_WEIGHT);
      settle();
      return { settled, lang, counted, score: scoreOf(lang) };
    },
    /** Its lines are in the call's language, as far as can be told. */
    trusted: believes,
    /** The line may be read aloud now. Asked again, it gets the same answer while nothing has changed. */
    mayVoice(language: string, id: number | string): boolean {
      if (isOpen || believes(language)) return true;
      if (held.has(id)) return false;
      if (held.size < MOST_HELD) {
        held.add(id);
        return false;
      }
      isOpen = true;
      log(
        `calls auto: the language is not settled after ${held.size} lines held back - every line is read aloud from now on`,
      );
      return true;
    },
    settled: () => settled,
  };
}
