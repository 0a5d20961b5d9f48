import { reasonOf } from '../core/errors';
import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import type { AccountCall, AccountWork } from '../service/account-call';
import { apiErrorToIpc } from '../service/replies';
import type { Refusal } from '../shared/channels/define';

export interface AccountRequestPorts {
  logger: Pick<Logger, 'warn'>;
  t: Texts['t'];
  accountCall: AccountCall;
}

interface Answering<Reply> {
  /** The channel's own answer to a failure; without one the person is told what it was. */
  refused?(failure: unknown): Reply | undefined;
  /** Begins the log line about a failure; without it there is none. */
  failed?: string;
  /** False: a 401 is a failure like any other. */
  signsOut?: boolean;
}

export type AccountRequest = <Reply extends object>(
  work: AccountWork<Reply>,
  answering?: Answering<Reply>,
) => Promise<Reply | Refusal>;

/** For channels with a reply of their own. Failures are told in the person's language. */
export const createAccountRequest =
  ({ logger, t, accountCall }: AccountRequestPorts): AccountRequest =>
  (work, { refused, failed, signsOut = true } = {}) =>
    accountCall(
      work,
      (failure) => {
        if (failure === null) return { ok: false, status: 401 };
        if (failed) logger.warn(`${failed}: ${reasonOf(failure)}`);
        return refused?.(failure) ?? apiErrorToIpc(failure, t);
      },
      { signsOut },
    );
