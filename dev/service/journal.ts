/*
 * Stores finished texts in an account's history, tallies their words, and gathers the account's
 * settings into the manner used for writing.
 */
import { type Account, newId } from './state';
import type { Manner } from './writing';

/**
 * Inner apostrophes and hyphens hold a word together: "Don't re-read" gives "don't" and "re-read".
 */
export const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+(?:['’-][\p{L}\p{N}]+)*/gu) ?? [];

export interface Said {
  raw: string;
  text: string;
  language: string;
  tone: string;
  at?: number;
}

/** Puts a dictation into the journal and its words into the person's tally; gives the journal id. */
export function keep(account: Account, { raw, text, language, tone, at = Date.now() }: Said): string {
  const id = newId();
  // ISO times in UTC sort as text in order of time, which the sort below relies on.
  const created_at = new Date(at).toISOString();
  account.history.push({
    id,
    created_at,
    raw_text: raw,
    final_text: text,
    source_lang: language,
    target_lang: 'hy',
    tone,
    voice: false,
  });
  // Dictations written elsewhere arrive late.
  account.history.sort((one, other) => other.created_at.localeCompare(one.created_at));
  for (const word of wordsOf(text)) {
    // Without the own-property test, a word like "constructor" would find an inherited function
    // instead of a count.
    const count = Object.hasOwn(account.lexicon, word) ? (account.lexicon[word] ?? 0) : 0;
    account.lexicon[word] = count + 1;
  }
  return id;
}

export const mannerOf = (account: Account, choice: { tone: string; audience?: string; english: boolean }): Manner => ({
  tone: account.family === 'literal' ? 'verbatim' : choice.tone,
  audience: choice.audience ?? 'none',
  english: choice.english,
  dictionary: account.dictionary,
  banned: account.banned_words,
  card: account.card,
});
