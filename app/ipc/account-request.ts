import { reasonOf } from '../core/errors';
import type { Texts } from '../core/i18n';
import type { Logger } from '../core/logger';
import { ApiError } from '../service/answers';
import { apiErrorToIpc } from '../service/replies';
import type { Refusal } from '../shared/channels/define';

export interface AccountRequestPorts {
  logger: Pick<Logger, 'warn'>;
  t: Texts['t'];
  session: { token(): string | null };
  settings(): { readonly apiBaseUrl: string };
  handleUnauthorized(sentToken: string): void;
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
  work: (base: string, token: string) => Promise<Reply>,
  answering?: Answering<Reply>,
) => Promise<Reply | Refusal>;

export const statusOf = (failure: unknown): number => (failure instanceof ApiError ? failure.status : 0);

/** Does something for the signed-in account and tells failures in the person's language. */
export const createAccountRequest =
  (ports: AccountRequestPorts): AccountRequest =>
  async (work, { refused, failed, signsOut = true } = {}) => {
    const token = ports.session.token();
    if (!token) return { ok: false, status: 401 };
    try {
      return await work(ports.settings().apiBaseUrl, token);
    } catch (failure) {
      if (signsOut && statusOf(failure) === 401) {
        ports.handleUnauthorized(token);
        return { ok: false, status: 401 };
      }
      if (failed) ports.logger.warn(`${failed}: ${reasonOf(failure)}`);
      return refused?.(failure) ?? apiErrorToIpc(failure, ports.t);
    }
  };
