import type { AccountStateMachine } from '../account/account-state';
import type { SessionKeeper } from '../account/session';
import type { SignIn } from '../account/sign-in';
import type { Agents } from '../agents';
import type { Calls } from '../calls';
import type { Background } from '../core/background';
import type { createDeviceIdentity } from '../core/device-identity';
import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import type { SettingsKeeper } from '../core/settings';
import type { Store } from '../core/store';
import type { Dictation } from '../dictation';
import type { LocalWordsKeeper } from '../dictation/local/words';
import type { Triggers } from '../dictation/triggers';
import type { createInsertion } from '../insertion';
import type { MainHandlerPorts } from '../ipc';
import type { AddDictionaryTerm } from '../ipc/dictionary';
import type { VoiceClips } from '../ipc/voice-clips';
import type { LocalModels } from '../models';
import type { Pill } from '../pill';
import type { PlatformAdapter } from '../platform/contract';
import type { OwnSession } from '../platform/own-session';
import type { AccountCall } from '../service/account-call';
import type { ApiClient } from '../service/api-client';
import type { ApiRequest } from '../service/api-request';
import type { AuthedCall } from '../service/replies';
import type { FetchSound } from '../service/sound-request';
import type { createWordsCalls } from '../service/words-calls';
import type { PageMessages, Shell } from '../shell/contract';
import type { Environment } from '../window/environment';
import type { MainWindow } from '../window/main-window';
import type { TrayIcon } from '../window/tray';
import type { createTrayIcons } from '../window/tray-icon';
import type { createUpdates } from '../window/updates';

export interface Launched {
  /** The folder of the built program. */
  program: string;
  automatedRun: boolean;
  logger: Logger;
  shell: Shell;
  /** Murvo can't come up: the log and the desktop say why, and the process ends as failed. */
  giveUp(failure: unknown): void;
}

/** What everything else stands on. */
export interface Base extends Launched {
  background: Background;
  userData: string;
  /** The built scripts of the helper processes. */
  hosts: string;
  startedAtLogin(): boolean;
  platform: PlatformAdapter;
  ownSession: OwnSession;
  store: Store;
  settings: SettingsKeeper;
  texts: Texts;
  tidyAtRest(): void;
}

/** Who is signed in, and the way to the service. */
export interface AccountParts {
  deviceIdentity: ReturnType<typeof createDeviceIdentity>;
  session: SessionKeeper;
  fetchSound: FetchSound;
  apiRequest: ApiRequest;
  apiClient: ApiClient;
  account: AccountStateMachine;
  signIn: SignIn;
  googleSignIn: MainHandlerPorts['googleSignIn'];
  accountCall: AccountCall;
  authedCall: AuthedCall;
  words: ReturnType<typeof createWordsCalls>;
  addDictionaryTerm: AddDictionaryTerm;
  /** The dictionary, or the words that the person never uses. */
  ownWordsChanged(): void;
  voiceClips: VoiceClips;
}

/** What stands beside the dictation. Where this computer lacks one, its "off" version stands for it. */
export interface Features {
  models: LocalModels;
  /** The person's dictionary, for what is heard and written on this computer. */
  localWords: LocalWordsKeeper;
  agents: Agents;
  calls: Calls;
}

/** From the key to the text in the focused window. */
export interface DictationParts {
  insertion: ReturnType<typeof createInsertion>;
  dictation: Dictation;
  triggers: Triggers;
}

/** What the person sees. */
export interface WindowParts {
  mainWindow: MainWindow;
  environment: Environment;
  icons: ReturnType<typeof createTrayIcons>;
  tray: TrayIcon;
  pill: Pill;
  updates: ReturnType<typeof createUpdates>;
}

export interface Program extends Base, AccountParts, Features, DictationParts, WindowParts {
  /** What the main window's page may ask. */
  messages: PageMessages;
}

/**
 * The whole program, for parts that are made before what they need. Only to be called while the program runs: a call
 * during the joining ends the start, so nobody can keep a part that is not there yet.
 */
export type Late = () => Program;
