import type { CallChanges } from '../core/settings';
import type { CallQA, CallRecord, CallRow, CallSummary, CallsStatus } from '../shared/calls';
import type { PillCall, PillListItem } from '../shared/pill';

type Said<Data extends object> = ({ ok: true } & Data) | { ok: false; error: string };

/** What was said in earlier calls, on this computer alone. */
export interface CallsLog {
  list(): CallRow[];
  read(id: string): CallRecord | null;
  /** False only when the file could not be deleted. */
  remove(id: string): boolean;
  /** All that are nobody else's. */
  removeOwn(): void;
}

/** A call that this computer hears. */
export interface CallSession {
  callsStatus(): CallsStatus;
  callsStart(): CallsStatus;
  callsStop(): CallsStatus;
  /** Takes "fast", "exact" and "max". */
  callsSetTier(tier: string): CallsStatus;
  /** The model that hears calls, when one is installed. */
  callsTier(): string | null;
  /** The subtitles' language; empty: as spoken. */
  callsTarget(): string;
  callsLog(): CallsLog;
  /** The call that is being written down. */
  callsLogId(): string | null;
  callsSummary(id: string): Promise<Said<{ summary: CallSummary }>>;
  callsAsk(id: string, question: string): Promise<Said<{ id: string; qa: CallQA }>>;
}

/** The key then records a reply into a call instead of a dictation. */
export interface CallReplies {
  callsReplyOn(): boolean;
  /** One is being recorded. */
  replyRec(): boolean;
  replyBegin(): void;
  /** Over when the pill has nothing more to say of it. */
  replyEnd(): Promise<void>;
  replyCancel(): void;
}

/** The subtitles in the pill. */
export interface CallSubtitles {
  callsOnScreen(): boolean;
  callsHudInfo(): PillCall;
  callsLangLists(): { from: PillListItem[]; to: PillListItem[]; now: { from: string; to: string } };
  /** Stops listening, and tells the main window. */
  stop(): unknown;
}

/** The sound server and the call log must not be left as a call has them. */
export interface CallEnds {
  /** At the quit. The process ends right after it: a promise would come too late, and does not compile. */
  endAll(): undefined;
  /**
   * Without the service a call may have lost the voice that its sound was turned down for; and nobody's goes on when
   * somebody else has signed in.
   */
  accountChanged(): void;
  /** Whoever signs out themselves ends what the service hears. */
  signOut(): unknown;
  /** A run was killed in a call, and the person may hear nothing since. */
  hasSoundLeft(): boolean;
  /** After a run that did not end by itself. */
  clearLeftovers(): unknown;
}

export type Calls = CallSession & CallReplies & CallSubtitles & CallChanges & CallEnds;
