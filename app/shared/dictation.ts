/** The choices a recording is sent with. Empty texts mean: take the setting, or none where that is a choice. */
export interface DictationOptions {
  tone: string;
  audience: string;
  role: string;
  sourceLanguage: string;
  outputLanguage: string;
  private: boolean;
  /** The text stays in the window and is not inserted elsewhere. */
  keepInApp: boolean;
  /** Made for the voice panel, so never a request to an agent. */
  voice: boolean;
  /** Names the live take that this recording was streamed in. */
  liveSerial?: number;
}

export interface LocalDictationOptions extends DictationOptions {
  localSerial?: number | null;
  /** The recording itself follows on its own channel. */
  audioLater?: boolean;
}

/** Why no microphone could be opened, as the key of a text. */
export interface MicrophoneMissed {
  complaint: string;
  /** Nothing in the page would be missed. */
  mayBeginAnew: boolean;
}

export interface LiveOptions {
  sourceLanguage: string;
  private: boolean;
}

export interface LocalOptions {
  sourceLanguage: string;
}

/** The service's verdict that a dictation was meant for an agent. */
export interface AddressedVerdict {
  connection_id: string;
  lone?: boolean;
  request?: string;
  turn_id?: string;
  thread_id?: string;
  client_turn_id?: string;
  language?: string;
}

/** The service's answer to a recording; the local road builds the same record. */
export interface DictationResult {
  id?: string | null;
  final_text: string;
  raw_text?: string;
  corrected_text?: string;
  language?: string;
  /** The bare transcript, without cleanup or translation. */
  degraded?: boolean;
  addressed?: AddressedVerdict;
  ear?: 'cloud' | 'local';
  earMs?: number;
  writerMs?: number;
  here?: boolean;
  offline?: boolean;
}

export type DictateReply =
  { ok: true; result: DictationResult } | { ok: false; status: number; message?: string; kept?: boolean };

/** Tells the page to record. */
export interface RecordingStart {
  /** When this was sent. */
  at: number;
  /** The number by which the page hands the recording over. */
  serial?: number;
  /** The main window had the keyboard: the text stays there. */
  inWindow?: boolean;
}

/** When the page did what, on its own clock, for the log. */
export interface RecordingMarks {
  readonly [mark: string]: number;
}
