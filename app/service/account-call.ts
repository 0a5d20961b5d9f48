import { ApiError, isRefusal, NETWORK_ERROR, statusOf } from './answers';

export interface AccountCallPorts {
  session: { token(): string | null };
  settings(): { readonly apiBaseUrl: string };
  /** Signs out, unless another token has taken this one's place. */
  handleUnauthorized(sentToken: string): void;
}

export type AccountWork<Reply> = (base: string, token: string) => Promise<Reply>;

/** Never fails by itself: `refused` makes the reply to a failure, or to null when nobody is signed in, or no longer. */
export type AccountCall = <Reply, Refused>(
  work: AccountWork<Reply>,
  refused: (failure: unknown) => Refused,
  options?: {
    /** False: a 401 is a failure like any other. */
    signsOut?: boolean;
  },
) => Promise<Reply | Refused>;

/** Only the service itself can tell that something is not there, or gone already. */
const unlessMisled = (failure: unknown) =>
  statusOf(failure) === 404 && !isRefusal(failure) ? new Error(NETWORK_ERROR, { cause: failure }) : failure;

/** Does something in the name of whoever is signed in. The forms of the reply are its callers' own. */
export const createAccountCall =
  ({ session, settings, handleUnauthorized }: AccountCallPorts): AccountCall =>
  async (work, refused, { signsOut = true } = {}) => {
    const token = session.token();
    if (!token) return refused(null);
    try {
      return await work(settings().apiBaseUrl, token);
    } catch (failure) {
      if (!signsOut || statusOf(failure) !== 401) return refused(unlessMisled(failure));
      handleUnauthorized(token);
      return refused(null);
    }
  };

/** For callers who take a refusal as a failure. */
export type InTheirName = <Reply>(work: AccountWork<Reply>) => Promise<Reply>;

export const createInTheirName =
  ({ accountCall, session }: Pick<AccountCallPorts, 'session'> & { accountCall: AccountCall }): InTheirName =>
  (work) =>
    accountCall(work, (failure): never => {
      // With a renewed token the next try gets through.
      throw failure ?? (session.token() ? new Error(NETWORK_ERROR) : new ApiError(401, 'signed out'));
    });
