import type { AccountInfo, SignInReply, StateSnapshot } from '../account';
import type { ModelFamilies, NamedChoice } from '../records';
import { answers, type BodyReply, request } from './define';

export interface Done {
  ok: true;
}

export const accountMethods = {
  getState: request('get-state', () => undefined, answers<StateSnapshot>()),
  login: request('login', (email: string, password: string) => ({ email, password }), answers<SignInReply>()),
  signup: request('signup', (email: string, password: string) => ({ email, password }), answers<SignInReply>()),
  googleSignIn: request('google-sign-in', (merge?: 'merge' | 'discard') => ({ merge }), answers<SignInReply>()),
  requestReset: request('request-reset', (email: string) => ({ email }), answers<SignInReply>()),
  resetWithCode: request(
    'reset-code',
    (email: string, code: string, password: string) => ({ email, code, password }),
    answers<SignInReply>(),
  ),
  logout: request('logout', () => undefined, answers<Done>()),
  refreshAccount: request('refresh-account', () => undefined, answers<Done & { account: AccountInfo | null }>()),
  saveProfileName: request('save-profile-name', (name: string) => ({ name }), answers<BodyReply<object>>()),
  openAccount: request('open-account', () => undefined, answers<Done>()),
  getModels: request('get-models', () => undefined, answers<BodyReply<ModelFamilies, ModelFamilies>>()),
  setModel: request('set-model', (family: string) => ({ family }), answers<BodyReply<object>>()),
  getRoles: request(
    'get-roles',
    () => undefined,
    answers<BodyReply<{ roles: NamedChoice[] }, { roles: NamedChoice[] }>>(),
  ),
  getPersonas: request(
    'get-personas',
    () => undefined,
    answers<BodyReply<{ personas?: NamedChoice[]; people?: NamedChoice[] }, { personas: NamedChoice[] }>>(),
  ),
};
