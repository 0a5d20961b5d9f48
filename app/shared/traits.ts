/** The day's questions: asked for, answered, and for how many days in a row. */
export interface TraitsDailyCount {
  goal?: number;
  today?: number;
  streak?: number;
}

/** On a scale from 1 to 5. */
interface TraitScore {
  /** Null: not told enough yet. */
  score: number | null;
  ci?: [low: number, high: number] | null;
}

export interface TraitsProfile {
  daily?: TraitsDailyCount;
  /** By domain, as the labels are. */
  traits?: Record<string, TraitScore>;
  labels?: Record<string, string>;
  facets?: (TraitScore & { domain: string; key: string; label?: string; n?: number })[];
  progress?: { answered?: number; total?: number; confidence?: number };
  /** The questions to ask now. */
  next?: { id: string; text: string }[];
}

export interface TraitsRequest {
  count?: number;
  /** "YYYY-MM-DD" where the person is. */
  localDate?: string;
  lang?: string;
}

export interface TraitAnswers extends TraitsRequest {
  /** By question, from 1 to 5. */
  answers?: Record<string, number>;
  /** To be asked later, and never again. */
  postponed?: string[];
  dismissed?: string[];
}

/** The person's manner of writing. What else the service keeps on it is sent back as it came. An empty field may come as null. */
export interface VoiceCard {
  archetype?: string | null;
  /** From 1 to 5. */
  axes?: Record<string, number> | null;
  signature_moves?: string[] | null;
  avoid?: string[] | null;
  self_description?: string | null;
  register_by_language?: Record<string, string> | null;
  [field: string]: unknown;
}

/** The daily blind picks: made, and how many of them chose the text written with the card. */
export interface DuelTally {
  answered: number;
  wins: number;
}

export interface Duel {
  id: string;
  a: string;
  b: string;
}

export interface QuizOption {
  label: string;
  value: number;
}

export interface QuizCard {
  axis: string;
  question: string;
  a: QuizOption;
  b: QuizOption;
  c?: QuizOption;
}

export interface QuizPick {
  axis: string;
  value: number;
}
