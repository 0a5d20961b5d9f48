import type { SessionKeeper } from '../../account/session';
import type { Logger } from '../../core/logger';
import type { SettingsKeeper } from '../../core/settings';
import type { HeardSpeech, LocalModels } from '../../models';
import type { SoundServer } from '../../platform/sound-server';
import type { AccountCall } from '../../service/account-call';
import type { ApiClient } from '../../service/api-client';
import type { ApiRequest } from '../../service/api-request';
import type { MainPushes } from '../../shared/channels';
import type { PillExtras, PillState } from '../../shared/pill';
import type { CallLog } from '../log/log';
import type { CallRun } from './run';

/** What the calls need of the program. */
export interface CallsPorts {
  logger: Logger;
  isLinux: boolean;
  userData: string;
  /** The built scripts of the helper processes. */
  hosts: string;
  /** The detector of speech. */
  detectorModel: string;
  sound: SoundServer;
  settings: Pick<SettingsKeeper, 'current' | 'saveSettings'>;
  session: Pick<SessionKeeper, 'token' | 'owner'>;
  deviceIdentity: { current(): string | undefined };
  apiRequest: ApiRequest;
  apiClient: Pick<ApiClient, 'noteCreate'>;
  /** Whoever is refused is signed out by it. */
  accountCall: AccountCall;
  t(key: string): string;
  models: LocalModels;
  /** The person's dictionary: what an ear should expect. */
  terms(): readonly string[];
  /** For a dictation or a reply. */
  recordingActive(): boolean;
  endRecording(): void;
  /** A dictation is being written. */
  isWriting(): boolean;
  /** An agent's answer that is being read aloud ends: the call would take it for the other side's words. */
  silenceAgents(): void;
  /** Of the program's processes. */
  ownProcesses(): number[];
  pill: {
    push(name: 'hud-sub' | 'hud-sub-level', payload: unknown): void;
    sendHud<State extends PillState>(state: State, extra?: PillExtras[State]): void;
    hudLastState(): PillState;
  };
  send<Push extends keyof MainPushes & `calls-${string}`>(push: Push, payload: MainPushes[Push]): void;
}

/** What every part of the calls may use. */
export interface CallsCore extends CallsPorts {
  /** The call that is heard now. */
  current(): CallRun | null;
  /** That one, or the one just over. */
  shown(): CallRun | null;
  callsLog(): CallLog;
  /** The person dictates with this computer's ear: their own words come first. */
  isEarTaken(): boolean;
  /** The other side's language; "auto" when it has to be found. */
  callsFrom(): string;
  /** The subtitles' language; empty: as spoken. */
  callsTarget(): string;
  /** By the fast model, in a lane that calls have for themselves: one after the other. */
  laneRecognize(samples: Float32Array): Promise<HeardSpeech>;
  /** A model for all languages that there is room for; empty: none. */
  callsWhisperTier(): '' | 'exact' | 'max';
  /** Tells the window how everything stands. */
  pushState(): void;
  /** The pill shows the call as it is now, if it shows one. */
  renewPill(): void;
}
