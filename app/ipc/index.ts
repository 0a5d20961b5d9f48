import type { AccountStateMachine } from '../account/account-state';
import type { SignIn } from '../account/sign-in';
import type { Background } from '../core/background';
import { ACCOUNT_URL } from '../core/constants';
import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import type { SettingsKeeper } from '../core/settings';
import type { ApiClient } from '../service/api-client';
import type { AuthedCall } from '../service/replies';
import type { createWordsCalls } from '../service/words-calls';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import type { Shell } from '../shell/contract';
import type { MainWindow } from '../window/main-window';
import { type AccountHandlerPorts, accountHandlers } from './account';
import { createAccountRequest } from './account-request';
import type { AddDictionaryTerm } from './dictionary';
import { journalHandlers } from './journal';
import { errorReports, type SystemPorts, systemHandlers } from './system';
import { windowHandlers } from './window';

export interface MainHandlerPorts extends Pick<SystemPorts, 'installUpdate'> {
  logger: Logger;
  background: Background;
  t: Texts['t'];
  settings: SettingsKeeper;
  session: { token(): string | null };
  account: AccountStateMachine;
  signIn: SignIn;
  googleSignIn: AccountHandlerPorts['googleSignIn'];
  authedCall: AuthedCall;
  apiClient: ApiClient;
  words: ReturnType<typeof createWordsCalls>;
  addDictionaryTerm: AddDictionaryTerm;
  shell: Shell;
  mainWindow: MainWindow;
}

/** The handler of every channel that is not answered where its subject lives. */
export function createMainHandlers(ports: MainHandlerPorts) {
  const { logger, background, settings, account, authedCall, apiClient, shell, mainWindow } = ports;
  const openInBackground = (address: string) => background('opening', () => shell.desktop.openExternal(address));
  const shared = {
    ...ports,
    settings: settings.current,
    accountRequest: createAccountRequest({
      ...ports,
      settings: settings.current,
      handleUnauthorized: account.handleUnauthorized,
    }),
  };

  const requests = {
    ...accountHandlers({
      ...ports,
      saveProfileName: (name) => authedCall((base, token) => apiClient.putProfile(base, token, name), {}),
      openAccountPage: () => openInBackground(ACCOUNT_URL),
    }),
    ...systemHandlers({ ...ports, app: shell.app, mac: shell.mac, openInBackground }),
    ...windowHandlers({ displays: shell.displays, mac: shell.mac, mainWindow }),
    ...journalHandlers(shared),
  } satisfies Partial<RequestHandlers>;
  const oneWays = { ...errorReports(logger) } satisfies Partial<OneWayHandlers>;
  return { requests, oneWays };
}
