import type { AccountStateMachine } from '../account/account-state';
import type { SignIn } from '../account/sign-in';
import type { Background } from '../core/background';
import { ACCOUNT_URL } from '../core/constants';
import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import type { SettingsKeeper } from '../core/settings';
import type { AccountCall } from '../service/account-call';
import type { ApiClient } from '../service/api-client';
import type { AuthedCall } from '../service/replies';
import type { createWordsCalls } from '../service/words-calls';
import type { Shell } from '../shell/contract';
import type { MainWindow } from '../window/main-window';
import { type AccountHandlerPorts, accountHandlers } from './account';
import { createAccountRequest } from './account-request';
import { type AgentPorts, agentHandlers, agentReports } from './agents';
import { attachmentHandlers } from './attachment';
import { type CallsPorts, callsHandlers } from './calls';
import { type DataPorts, dataHandlers } from './data';
import type { AddDictionaryTerm } from './dictionary';
import { type InsertionPorts, insertionHandlers } from './insertion';
import { journalHandlers } from './journal';
import { notesHandlers } from './notes';
import { personaHandlers } from './persona';
import { errorReports, type SystemPorts, systemHandlers } from './system';
import { traitsHandlers } from './traits';
import { voiceHandlers } from './voice';
import { createVoiceMessages, type VoiceMessagePorts } from './voice-messages';
import { windowHandlers, windowReports } from './window';
import { type WordsPorts, wordsHandlers } from './words';
import { type WritingPorts, writingHandlers } from './writing';

export interface MainHandlerPorts
  extends Pick<SystemPorts, 'installUpdate'>,
    Pick<AgentPorts, 'agents'>,
    Pick<CallsPorts, 'calls' | 'models' | 'recording' | 'warmLocal'>,
    Pick<WordsPorts, 'rolesChanged' | 'ownWordsChanged'>,
    Pick<WritingPorts, 'autoPaste'>,
    Pick<DataPorts, 'forgetClips'>,
    Pick<VoiceMessagePorts, 'fetchSound' | 'voiceClips' | 'clipboard' | 'appIconImage'>,
    Omit<InsertionPorts, 'mainWindow' | 'mac' | 'displays' | 'openExternal'> {
  logger: Logger;
  background: Background;
  t: Texts['t'];
  settings: SettingsKeeper;
  session: { token(): string | null; email(): string | null };
  account: AccountStateMachine;
  signIn: SignIn;
  googleSignIn: AccountHandlerPorts['googleSignIn'];
  accountCall: AccountCall;
  authedCall: AuthedCall;
  apiClient: ApiClient;
  words: ReturnType<typeof createWordsCalls>;
  addDictionaryTerm: AddDictionaryTerm;
  shell: Shell;
  mainWindow: MainWindow;
}

/** A handler for every channel that is not answered where its subject lives. */
export function createMainHandlers(ports: MainHandlerPorts) {
  const { background, settings, account, authedCall, apiClient, shell } = ports;
  const { mac, displays, dialogs, desktop } = shell;
  const { downloads } = shell.app.folders;
  const openInBackground = (address: string) => background('opening an address', () => desktop.openExternal(address));
  const accountRequest = createAccountRequest(ports);
  const { accountCanAct } = account;
  const shared = { ...ports, accountRequest, settings: settings.current, accountCanAct };
  const messages = createVoiceMessages({
    ...shared,
    writeClipboard: shell.clipboard.write,
    reveal: desktop.reveal,
  });

  return {
    requests: {
      ...accountHandlers({
        ...ports,
        saveProfileName: (name) => authedCall((base, token) => apiClient.putProfile(base, token, name), {}),
        openAccountPage: () => openInBackground(ACCOUNT_URL),
      }),
      ...systemHandlers({ ...ports, app: shell.app, mac, openInBackground }),
      ...windowHandlers({ ...ports, displays, mac }),
      ...journalHandlers(shared),
      ...wordsHandlers(ports),
      ...writingHandlers({ ...shared, rememberLangPair: settings.rememberLangPair }),
      ...notesHandlers(shared),
      ...attachmentHandlers({ ...shared, dialogs }),
      ...voiceHandlers({ ...shared, ...messages }),
      ...messages.requests,
      ...traitsHandlers(shared),
      ...personaHandlers(shared),
      ...dataHandlers({ ...shared, dialogs, downloads, signOut: ports.signIn.doLogout }),
      ...insertionHandlers({ ...ports, mac, displays, openExternal: desktop.openExternal }),
      ...agentHandlers(shared),
      ...callsHandlers({ ...ports, isLinux: ports.platform.id === 'linux' }),
    },
    oneWays: {
      ...errorReports(ports.logger),
      'language-guessed': settings.languageGuessed,
      ...windowReports(ports.mainWindow),
      ...messages.oneWays,
      ...agentReports(shared),
    },
  };
}
