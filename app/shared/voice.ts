export interface Voice {
  id: string;
  name: string;
  /** "own" for the person's clone. */
  provider: string;
  tone?: string;
}

export interface VoiceCatalogue {
  voices?: Voice[];
  selected?: string;
}

/** The clone of the person's own voice. */
export interface OwnVoiceStatus {
  enrolled?: boolean;
  ready?: boolean;
  state?: string;
  created_at?: string;
  provider?: string;
}

export interface VoiceSayOptions {
  voice?: string;
  /** What the text is written in. */
  language?: string;
  historyId?: string;
}

/** `file` is the path of an MP3 file. */
export type VoiceClip = { ok: true; file: string; cached?: boolean } | { ok: false; status?: number; message?: string };
