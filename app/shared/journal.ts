/** One dictation as the service keeps it. */
export interface HistoryEntry {
  id: string;
  created_at: string;
  /** What was heard, and what was written. */
  raw_text: string;
  final_text: string;
  /** "auto" or empty when it was not told. */
  source_lang?: string;
  /** "hy", "same" and empty: not translated. "hye": translated into Armenian. */
  target_lang?: string;
  output_language?: string;
  /** There is a voice message of it. */
  voice?: boolean;
}

/** All-time figures and those of this month. An empty list may come as null, here and in the portrait. */
export interface Insights {
  words_this_month?: number;
  /** A language's share in percent. */
  lang_mix?: Record<string, number> | null;
  time_saved_minutes?: number;
  streak_days?: number;
  daily?: { date: string; words: number }[] | null;
  dictations_total?: number;
  avg_words?: number;
  best_day_words?: number;
  translated_percent?: number;
  edits_count?: number;
}

/** One day by the hour, or one week or month by the day, in the person's own calendar ("YYYY-MM-DD"). */
export interface Activity {
  unit: 'day' | 'week' | 'month';
  start: string;
  end: string;
  today: string;
  first_date?: string | null;
  buckets: { key: string; dictations: number; words?: number }[];
  dictations: number;
  words: number;
  previous?: { start: string; end: string; dictations: number; words: number };
}

/** How the person writes, as measured. */
export interface CommunicationPortrait {
  /** False while there is too little to tell from. */
  ready?: boolean;
  words_total?: number;
  avg_sentence_words?: number;
  question_share?: number;
  emoji_per_100_words?: number;
  tone_mix?: Record<string, number> | null;
  top_words?: { word: string; count: number }[] | null;
  top_phrases?: { phrase: string; count: number }[] | null;
  top_emoji?: string[] | null;
  notes?: string[] | null;
}

export interface StyleProfile {
  summary?: string;
  facts?: { edits_count?: number; avg_words?: number; dictionary_terms?: number };
}
