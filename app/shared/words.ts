import type { Refusal } from './channels/define';
import type { NamedChoice } from './records';

/** The data of a failed reply are empty, and stand under `body` too: a screen may read them without a look at `ok`. */
export type WordsReply<Data extends object> = { ok: true; body: Partial<Data> } | (Refusal & Data & { body: Data });

export interface Dictionary {
  terms: string[];
}

export interface DictionaryAddition extends Dictionary {
  /** False: it was there already, or the dictionary is full. */
  added: boolean;
}

export interface Profession {
  id: string;
  /** In English; the windows have names of their own. */
  label?: string;
  group?: string;
  /** The size of its word pack in all languages together; 0 for none. */
  terms?: number;
}

export interface ProfessionCatalogue {
  options: Profession[];
  selected: string;
  selected_ids: string[];
  max_selected: number;
}

export interface TermsRequest {
  id: string;
  q?: string;
  lang?: string;
  offset?: number;
  limit?: number;
}

/** A page of a profession's words. What is struck out is so for every profession. */
export interface WordPack {
  total: number;
  terms: string[];
  excluded: string[];
}

export interface WritingProfile {
  about: string;
  banned_words: string[];
}

/** Somebody the person writes to. */
export type Person = NamedChoice;

/** Who the person is when they write. */
export interface Role extends NamedChoice {
  /** The profession it was made from. */
  preset?: string;
}

export interface RestyleRequest {
  text: string;
  sourceLanguage?: string;
  /** Present but empty: in the language that was spoken. */
  outputLanguage?: string;
  tone?: string;
  audience?: string;
  role?: string;
}
