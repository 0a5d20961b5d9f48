import type { PillCall, PillListItem } from '../shared/pill';

/** The recording of the moment, and those on their way. */
export interface PillDictation {
  recordingActive(): boolean;
  /** Shows what there is to wait for, or nothing. */
  rest(): void;
  endRecording(): void;
  abortRecordingIfActive(): void;
  toggleRecording(): void;
  /** The recording of this run that did not get through; null when there is none. */
  keptForRetry(): unknown;
  resendKept(why: string, manual: boolean): unknown;
}

/** The agents' card. */
export interface PillAgents {
  card(): { readonly phase: string } | null;
  act(verb: string, payload: object): AgentReply | Promise<AgentReply>;
}

export type AgentReply = { ok: true; muted?: boolean } | { ok: false; error?: string };

export interface PillCalls {
  callsOnScreen(): boolean;
  callsHudInfo(): PillCall;
  callsLangLists(): { from: PillListItem[]; to: PillListItem[]; now: { from: string; to: string } };
  /** Stops listening, and tells the main window. */
  stop(): unknown;
}

/** Until there are any. */
export const noAgents: PillAgents = {
  card: () => null,
  act: () => ({ ok: false, error: 'unsupported' }),
};

const noCall: PillCall = {
  from: 'auto',
  to: '',
  translating: false,
  translatorMissing: false,
  noGpu: false,
  dub: false,
  dubReady: false,
  dubOn: false,
};

export const noCalls: PillCalls = {
  callsOnScreen: () => false,
  callsHudInfo: () => noCall,
  callsLangLists: () => ({ from: [], to: [], now: { from: 'auto', to: '' } }),
  stop() {},
};
