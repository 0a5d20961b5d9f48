import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { ApiClient } from '../service/api-client';
import { apiErrorToIpc } from '../service/replies';
import type { FailureReply } from '../shared/account';
import type { AccountStateMachine } from './account-state';
import { redactEmail, type SessionKeeper } from './session';

export interface SignInPorts {
  logger: Pick<Logger, 'info'>;
  texts: Pick<Texts, 't'>;
  apiClient: Pick<ApiClient, 'login' | 'signup' | 'requestReset' | 'resetWithCode'>;
  session: SessionKeeper;
  settings(): { readonly apiBaseUrl: string };
  account: Pick<AccountStateMachine, 'refreshAccount' | 'reachable' | 'signOut'>;
}

type Outcome = { ok: true } | FailureReply;

export type SignIn = ReturnType<typeof createSignIn>;

/** Every operation answers with a record that a window can show; none of them fails. */
export function createSignIn({ logger, texts, apiClient, session, settings, account }: SignInPorts) {
  const answering = async (work: () => Promise<void>): Promise<Outcome> => {
    try {
      await work();
      return { ok: true };
    } catch (failure) {
      return apiErrorToIpc(failure, texts.t);
    }
  };

  /** Takes up a service's answer to any kind of sign-in. */
  function applyLogin(service: string, email: string, answer: unknown) {
    const token = isRecord(answer) ? answer.access_token : undefined;
    // A proxy's page also arrives as a success; it must not replace a session that works.
    if (typeof token !== 'string' || !token) throw new Error(texts.t('genericError'));
    session.signIn(service, token, email);
  }

  const enter = (how: 'login' | 'signup', email: string, password: string) =>
    answering(async () => {
      const service = settings().apiBaseUrl;
      applyLogin(service, email, await apiClient[how](service, email, password));
      logger.info(`${how} ok for ${redactEmail(email)}`);
      await account.refreshAccount();
    });

  const doLogin = (email: string, password: string) => enter('login', email, password);

  return {
    applyLogin,
    doLogin,
    doSignup: (email: string, password: string) => enter('signup', email, password),

    doRequestReset: (email: string) =>
      answering(async () => {
        await apiClient.requestReset(settings().apiBaseUrl, email);
        logger.info(`password reset requested for ${redactEmail(email)}`);
      }),

    /** `changed`: the new password holds, even when the sign-in that follows fails. */
    async doResetWithCode(email: string, code: string, password: string): Promise<Outcome & { changed?: boolean }> {
      const reset = await answering(async () => {
        await apiClient.resetWithCode(settings().apiBaseUrl, email, code, password);
        logger.info(`password reset completed for ${redactEmail(email)}`);
      });
      return reset.ok ? { ...(await doLogin(email, password)), changed: true } : reset;
    },

    doLogout() {
      logger.info('logout');
      account.signOut(account.reachable() ? 'auth' : 'unreachable');
    },
  };
}
