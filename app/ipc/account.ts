import type { AccountStateMachine } from '../account/account-state';
import type { SignIn } from '../account/sign-in';
import type { createWordsCalls } from '../service/words-calls';
import type { SignInReply } from '../shared/account';
import type { RequestHandlers } from '../shared/channels';
import { text } from './clean';

export interface AccountHandlerPorts {
  account: Pick<AccountStateMachine, 'pushState' | 'stateSnapshot' | 'refreshAccount' | 'accountInfo'>;
  signIn: SignIn;
  googleSignIn(merge: string | undefined): Promise<SignInReply>;
  words: ReturnType<typeof createWordsCalls>;
  saveProfileName(name: string): ReturnType<RequestHandlers['save-profile-name']>;
  openAccountPage(): void;
}

type AccountChannels =
  | 'get-state'
  | 'login'
  | 'signup'
  | 'google-sign-in'
  | 'request-reset'
  | 'reset-code'
  | 'logout'
  | 'refresh-account'
  | 'save-profile-name'
  | 'open-account'
  | 'open-download-page'
  | 'get-models'
  | 'set-model'
  | 'get-roles'
  | 'get-personas';

export function accountHandlers(ports: AccountHandlerPorts): Pick<RequestHandlers, AccountChannels> {
  const { account, signIn, words } = ports;
  const openPage = () => {
    ports.openAccountPage();
    return { ok: true as const };
  };
  return {
    'get-state': () => {
      account.pushState('get-state');
      return account.stateSnapshot();
    },
    login: ({ email, password }) => signIn.doLogin(text(email), text(password)),
    signup: ({ email, password }) => signIn.doSignup(text(email), text(password)),
    'google-sign-in': ({ merge }) => ports.googleSignIn(text(merge) || undefined),
    'request-reset': ({ email }) => signIn.doRequestReset(text(email)),
    'reset-code': ({ email, code, password }) => signIn.doResetWithCode(text(email), text(code), text(password)),
    logout: () => {
      signIn.doLogout();
      return { ok: true };
    },
    'refresh-account': async () => {
      await account.refreshAccount();
      return { ok: true, account: account.accountInfo() };
    },
    'save-profile-name': ({ name }) => ports.saveProfileName(text(name)),
    'open-account': openPage,
    'open-download-page': openPage,
    'get-models': words.handleGetModels,
    'set-model': ({ family }) => words.handleSetModel(text(family)),
    'get-roles': words.handleGetRoles,
    'get-personas': words.handleGetPersonas,
  };
}
