import type { AccountStateMachine } from '../account/account-state';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import { steadyNow } from '../core/steady-clock';
import { NETWORK_ERROR, statusOf } from '../service/answers';
import type { ApiClient } from '../service/api-client';
import { connectionPool, dictatePatienceMs } from '../service/api-request';
import { type DictateParams, dictateFields } from '../service/dictation-form';
import type { AddressedVerdict, DictationResult } from '../shared/dictation';
import type { Kept } from './kept';
import { LiveFallback, type LiveTake } from './live';
import type { Outcome } from './outcome';
import { causeOf, withRetries } from './retries';
import type { Take } from './take';

/** The recording belongs to an account that is not signed in now. */
export class OtherAccount extends Error {
  override readonly name = 'OtherAccount';
}

export interface DictationRequestPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  t(key: string): string;
  apiClient: Pick<ApiClient, 'dictate'>;
  session: { token(): string | null; owner(): string | null };
  settings(): { readonly apiBaseUrl: string };
  handleUnauthorized: AccountStateMachine['handleUnauthorized'];
  kept: Kept;
  outcome: Pick<Outcome, 'busy'>;
}

export interface Sending {
  take: Take;
  /** The live take that it was streamed in. It serves the first try only. */
  live: LiveTake | null;
  params: DictateParams;
  keptId: string | null;
}

export type SendRecording = ReturnType<typeof createDictationRequest>;

/** Brings a recording to the service, however often the connection fails, and gives what was heard. */
export function createDictationRequest(ports: DictationRequestPorts) {
  const { logger, apiClient, session, kept, outcome } = ports;

  async function finishLive(live: LiveTake, audio: Uint8Array, params: DictateParams): Promise<DictationResult | null> {
    const since = Date.now();
    try {
      const answer = await live.finish(audio, dictateFields(params), dictatePatienceMs(audio.byteLength));
      logger.info(`live take used: ${live.pieces()} pieces, the answer ${Date.now() - since} ms after the end`);
      return readResult(answer);
    } catch (failure) {
      if (!(failure instanceof LiveFallback)) throw failure;
      logger.info(`live take not used (${failure.message}); sending the whole recording`);
      live.cancel();
      return null;
    }
  }

  return async function send(audio: Uint8Array, { take, live, params, keptId }: Sending): Promise<DictationResult> {
    const expectAnswer = () => {
      take.answerDueAt = steadyNow() + dictatePatienceMs(audio.byteLength);
    };

    async function attempt(number: number): Promise<DictationResult> {
      const token = session.token();
      if (!token || session.owner() !== take.owner) throw new OtherAccount('its account is not signed in');
      // The token goes nowhere else, even if the address is changed while the live take ends.
      const service = ports.settings().apiBaseUrl;
      expectAnswer();
      try {
        const streamed = live && number === 1 ? await finishLive(live, audio, params) : null;
        if (streamed) return streamed;
        expectAnswer();
        // What went before may have failed because the open connections are dead.
        const ownPool = live || number > 1 ? connectionPool() : undefined;
        return readResult(await apiClient.dictate(service, token, audio, params, ownPool));
      } catch (failure) {
        if (statusOf(failure) === 401) ports.handleUnauthorized(token);
        throw failure;
      }
    }

    return withRetries(attempt, {
      sleep: kept.sleepUntilReachable,
      onRetry(next, failure, delayMs) {
        logger.warn(`dictation did not reach the server (${causeOf(failure)}); try ${next} in ${delayMs} ms`);
        if (keptId) kept.pendingStore.bump(keptId);
        outcome.busy(take, ports.t('hudRetrying'));
      },
    });
  };
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** One for an agent may come without any text. */
const FIELDS = ['id', 'final_text', 'raw_text', 'corrected_text', 'language', 'degraded', 'addressed'];

/** A proxy's page is no dictation, whatever its status: the service has not seen the recording. */
function readResult(answer: unknown): DictationResult {
  if (!isRecord(answer) || !FIELDS.some((field) => field in answer)) {
    throw new Error(NETWORK_ERROR, { cause: new Error('the answer holds no dictation') });
  }
  return {
    id: text(answer.id) ?? null,
    final_text: text(answer.final_text) ?? '',
    raw_text: text(answer.raw_text),
    corrected_text: text(answer.corrected_text),
    language: text(answer.language),
    degraded: answer.degraded === true,
    addressed: readVerdict(answer.addressed),
  };
}

function readVerdict(verdict: unknown): AddressedVerdict | undefined {
  if (!isRecord(verdict)) return undefined;
  return {
    connection_id: text(verdict.connection_id) ?? '',
    lone: verdict.lone === true,
    request: text(verdict.request),
    turn_id: text(verdict.turn_id),
    thread_id: text(verdict.thread_id),
    client_turn_id: text(verdict.client_turn_id),
    language: text(verdict.language),
  };
}
