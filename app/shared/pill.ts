/** How long the pill shows a result's card, one small enough for a chip, and a failure. */
export const HUD_DONE_MS = 14_000;
export const HUD_CHIP_MS = 3800;
export const HUD_FAILURE_MS = 2600;

/** The labels that every state message brings along, in the interface language. */
export interface PillStrings {
  role: string;
  tone: string;
  audience: string;
  model: string;
  clip: string;
  word: string;
  insert: string;
  copy: string;
  note: string;
  open: string;
  back: string;
  close: string;
  retry: string;
  writing: string;
  rewriting: string;
  pickWord: string;
  failed: string;
  nothingYet: string;
  agent: AgentStrings;
}

export interface AgentStrings {
  listening: string;
  sending: string;
  thinking: string;
  waiting: string;
  answering: string;
  speaking: string;
  answered: string;
  inserting: string;
  inserted: string;
  copied: string;
  held: string;
  insert: string;
  copy: string;
  notInserted: string;
  undone: string;
  offline: string;
  retry: string;
  approvalTitle: string;
  approve: string;
  decline: string;
  approvalGone: string;
  undo: string;
  undoFocus: string;
  undoFailed: string;
  failed: string;
  unreachable: string;
  timeout: string;
  noSpeech: string;
  stop: string;
  mute: string;
  unmute: string;
}

/** A call's subtitles as the pill needs to know them. */
export interface PillCall {
  /** The other side's language; "auto" when guessed line by line. */
  from: string;
  /** The subtitles' language; "" for as spoken. */
  to: string;
  translating: boolean;
  translatorMissing: boolean;
  noGpu: boolean;
  dub: boolean;
  dubReady: boolean;
  dubOn: boolean;
  /** Why nothing of it is heard, as the window is told. */
  error: string;
}

/** What each state adds to the message. */
export interface PillExtras {
  idle: object;
  recording: { replyTo?: string };
  processing: { busy?: string };
  done: {
    text: string;
    historyId: string | null;
    /** From the end of the recording until the text stood in its place; 0 when unknown. */
    ms: number;
    app: string;
    appIcon: string;
    pasted: boolean;
    copied: boolean;
    /** What it would take to paste a text here: a program, the right to a keyboard of our own, a clipboard that takes it. */
    missing?: 'xdotool' | 'keyboard' | 'clipboard';
  };
  error: { error: string; kept?: boolean };
  notice: { notice: string; tone?: 'said' };
  calls: { calls: PillCall };
  agent: object;
}

export type PillState = keyof PillExtras;

export interface PillBase {
  muted: boolean;
  theme: 'light' | 'dark';
  /** Nothing mixes windows here: what the page leaves clear is black. */
  flat: boolean;
  /** Nobody tells that the pointer has left for another program's window. */
  losesPointer: boolean;
  /** The accelerator as stored, or "Mouse4", "Mouse5"; "" when unset. "held" are both Control keys, "none" no key at all. */
  hotkey: string;
  /** macOS only: the key as it is written there. */
  keyLabel?: string;
  pasteKey?: string;
  lang: string;
  strings: PillStrings;
  sentAt: number;
}

export type PillStateMessage = { [State in PillState]: { state: State } & PillBase & PillExtras[State] }[PillState];

/** Out of sight and back; the page must not flash its old picture. */
export type PillParking = { state: PillState; parked: true } | { unparked: true };

export type PillMessage = PillStateMessage | PillParking;

export interface PillListItem {
  id: string;
  label: string;
  /** A clip's whole text, which is what gets inserted. */
  text?: string;
}

export type PillListKind = 'lang' | 'tone' | 'audience' | 'role' | 'model' | 'clip';

export interface PillChoice {
  id: string;
  label: string;
}
