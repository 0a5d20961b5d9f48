import type { CallChanges } from '../core/settings';
import { noTranslator } from '../models';
import type { CallQA, CallRecord, CallRow, CallSummary, CallsStatus } from '../shared/calls';
import type { PillCall, PillListItem } from '../shared/pill';

type Said<Data extends object> = ({ ok: true } & Data) | { ok: false; error: string };

/** What was said in earlier calls, on this computer alone. */
export interface CallsLog {
  list(): CallRow[];
  read(id: string): CallRecord | null;
  /** False only when the file could not be deleted. */
  remove(id: string): boolean;
}

/** A call that this computer hears. */
export interface CallSession {
  callsStatus(): CallsStatus;
  callsStart(): CallsStatus | Promise<CallsStatus>;
  callsStop(): CallsStatus | Promise<CallsStatus>;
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
  replyEnd(): void;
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
  /** After a run that did not end by itself. */
  clearLeftovers(): unknown;
}

export type Calls = CallSession & CallReplies & CallSubtitles & CallChanges & CallEnds;

const status: CallsStatus = {
  on: false,
  recorder: '',
  error: '',
  seconds: 0,
  waiting: 0,
  tier: null,
  heardBy: '',
  heardLang: '',
  supported: false,
  from: 'auto',
  to: '',
  translator: noTranslator,
  dub: false,
  dubOn: false,
  voice: { has: false, lang: '' },
  cloud: null,
  reply: false,
  replyOn: false,
  replyLang: '',
  replyVoice: null,
  mine: false,
  mineOn: false,
  mineEar: '',
};

/** No call is heard, and none was. */
export const callsOff: Calls = {
  callsStatus: () => status,
  callsStart: () => ({ ...status, error: 'not-supported' }),
  callsStop: () => status,
  callsSetTier: () => status,
  callsTier: () => null,
  callsTarget: () => '',
  callsLog: () => ({ list: () => [], read: () => null, remove: () => true }),
  callsLogId: () => null,
  callsSummary: async () => ({ ok: false, error: 'gone' }),
  callsAsk: async () => ({ ok: false, error: 'failed' }),

  callsReplyOn: () => false,
  replyRec: () => false,
  replyBegin() {},
  replyEnd() {},
  replyCancel() {},

  callsOnScreen: () => false,
  callsHudInfo: () => ({
    from: 'auto',
    to: '',
    translating: false,
    translatorMissing: false,
    noGpu: false,
    dub: false,
    dubReady: false,
    dubOn: false,
  }),
  callsLangLists: () => ({ from: [], to: [], now: { from: 'auto', to: '' } }),
  stop() {},

  duckChanged() {},
  replyLanguageChanged() {},
  cloudTurnedOn() {},
  hideSubtitles() {},
  settingsChanged() {},

  endAll() {},
  clearLeftovers() {},
};
