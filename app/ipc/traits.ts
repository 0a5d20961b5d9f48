/*
 * Answers a page's requests for the traits profile, for sending a round of answers, and for the
 * daily count. The first two go straight through `accountRequest`. The daily count goes through
 * `accountCall` and is shared: `known` keeps the last answer for a minute and `asking` holds the
 * call still under way, both tied to the token they were made with. Sending answers empties
 * `known`, because the round may change the count.
 */
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { AccountCall } from '../service/account-call';
import type { ApiClient } from '../service/api-client';
import type { RequestHandlers } from '../shared/channels';
import type { TraitsDailyCount, TraitsProfile } from '../shared/traits';
import type { AccountRequest } from './account-request';
import { text } from './clean';

export interface TraitsPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  session: { token(): string | null };
  accountCall: AccountCall;
  accountRequest: AccountRequest;
  apiClient: Pick<ApiClient, 'traits' | 'traitsAnswers'>;
}

const QUESTIONS = 5;
const DAILY_FRESH_MS = 60_000;

const profileOf = (answer: unknown): TraitsProfile | null => (isRecord(answer) ? answer : null);

export function traitsHandlers(
  ports: TraitsPorts,
): Pick<RequestHandlers, 'traits-profile' | 'traits-answers' | 'traits-daily'> {
  const { logger, accountRequest, apiClient } = ports;
  // A null `daily` inside this record is an answer too and is served for the full minute; only a
  // null `known` means that nothing is kept.
  let known: { at: number; token: string; daily: TraitsDailyCount | null } | null = null;
  let asking: { token: string; daily: Promise<TraitsDailyCount | null> } | null = null;

  async function askDaily(token: string): Promise<TraitsDailyCount | null> {
    const read = async (...asked: [base: string, token: string]) => {
      const daily = profileOf(await apiClient.traits(...asked))?.daily ?? null;
      const written = JSON.stringify(daily);
      // Compared as JSON text, so a repeated count adds no line to the log.
      if (!known || written !== JSON.stringify(known.daily)) logger.info(`traits daily: ${written}`);
      // Reached only when the request succeeds: after a failure the next caller asks the service
      // again.
      known = { at: performance.now(), token, daily };
      return daily;
    };
    // Only a reminder: it stays dark, and nobody is signed out for it.
    const refused = (failure: unknown) => {
      logger.warn(`traits daily failed: ${reasonOf(failure)}`);
      return null;
    };
    const daily = await ports.accountCall(read, refused, { signsOut: false });
    // A newer token may have put its own call here meanwhile, which must stay. The await above
    // also ensures that the caller has stored `asking` before it is cleared.
    if (asking?.token === token) asking = null;
    return daily;
  }

  return {
    'traits-profile': ({ count, localDate, lang }) =>
      accountRequest(async (base, token) => {
        // A count that is missing, zero or no number becomes 5; "7" becomes 7.
        const asked = { count: Number(count) || QUESTIONS, localDate: text(localDate), lang: text(lang) };
        return { ok: true, body: profileOf(await apiClient.traits(base, token, asked)) };
      }),

    'traits-answers': ({ answers, postponed, dismissed, localDate, count, lang }) => {
      known = null;
      const round = {
        answers: isRecord(answers) ? answers : {},
        ...(text(localDate) && { local_date: text(localDate) }),
        postponed: Array.isArray(postponed) ? postponed : [],
        dismissed: Array.isArray(dismissed) ? dismissed : [],
      };
      return accountRequest(async (base, token) => {
        const asked = { count: Number(count) || QUESTIONS, lang: text(lang) };
        const answer = await apiClient.traitsAnswers(base, token, round, asked);
        // A count that was read meanwhile may lack this round.
        known = null;
        return { ok: true, body: profileOf(answer) };
      });
    },

    /** Asked every few seconds by several parts of the windows: one answer serves them all for a minute. */
    'traits-daily': async () => {
      const token = ports.session.token();
      if (!token) return null;
      if (known?.token === token && performance.now() - known.at < DAILY_FRESH_MS) return known.daily;
      // Callers with the same token share one promise, so a burst of requests costs one call.
      if (asking?.token !== token) asking = { token, daily: askDaily(token) };
      return asking.daily;
    },
  };
}
