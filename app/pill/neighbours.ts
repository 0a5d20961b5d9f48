import type { AgentDesk } from '../agents';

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
export interface PillAgents extends Pick<AgentDesk, 'act'> {
  card(): { readonly phase: string } | null;
}
