/*
 * Serves the requests that show the voices, choose one, and enroll or delete the person's own.
 * Reading goes through `show`, which gives a record or null; enrolling and deleting go through
 * `change`, which gives a status or the reason for the refusal. Once the service has accepted a
 * change, `forgetClips` or `voiceChosen` is called, so that clips made before it are not reused
 * wrongly. No refusal here signs the person out.
 */
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { AccountCall, AccountWork } from '../service/account-call';
import { statusOf } from '../service/answers';
import type { ApiClient } from '../service/api-client';
import type { RequestHandlers } from '../shared/channels';
import type { OwnVoiceStatus } from '../shared/voice';
import type { AccountRequest } from './account-request';
import { text } from './clean';

export interface VoicePorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  accountCall: AccountCall;
  accountRequest: AccountRequest;
  apiClient: ApiClient;
  session: { token(): string | null };
  /** No clip in the person's former voice may be handed out again. */
  forgetClips(): void;
  voiceChosen(): void;
}

type VoiceChannels = 'voice-status' | 'voice-catalogue' | 'voice-select' | 'voice-enroll' | 'voice-delete';

/** The service's voices, and the clone of the person's own. */
export function voiceHandlers(ports: VoicePorts): Pick<RequestHandlers, VoiceChannels> {
  const { logger, accountCall, accountRequest, apiClient, session } = ports;

  /** The service's record alone; none whatever the reason. */
  async function show(request: AccountWork<unknown>, failed = (_reason: string) => {}) {
    const refused = (failure: unknown) => {
      // A failure of null is passed over without a report. Either way `refused` returns nothing,
      // which ends as null below.
      if (failure !== null) failed(reasonOf(failure));
    };
    const answer = await accountCall(request, refused, { signsOut: false });
    return isRecord(answer) ? answer : null;
  }

  /** Failures are told in the service's own words, which say what to do better. */
  const change = (failed: string, work: AccountWork<unknown>) =>
    accountRequest<{ ok: true; status: OwnVoiceStatus } | { ok: false; status: number; message: string }>(
      async (base, token) => {
        const answer = await work(base, token);
        // An answer that is no record still counts as success, with an empty status.
        return { ok: true, status: isRecord(answer) ? answer : {} };
      },
      {
        failed,
        signsOut: false,
        refused: (failure) => ({ ok: false, status: statusOf(failure), message: reasonOf(failure) }),
      },
    );

  return {
    'voice-status': () => show(apiClient.voiceStatus),
    'voice-catalogue': () =>
      show(apiClient.voiceCatalogue, (reason) => logger.warn(`voice catalogue failed: ${reason}`)),
    'voice-select': ({ id }) =>
      accountRequest(
        async (base, token) => {
          const answer = await apiClient.voiceSelect(base, token, text(id));
          // Called only after the service has accepted the choice. Clips that name their voice
          // stay usable, so `forgetClips` would throw away too much here.
          ports.voiceChosen();
          return { ok: true, catalogue: isRecord(answer) ? answer : {} };
        },
        { signsOut: false },
      ),

    'voice-enroll': async ({ audio, language }) => {
      // Answered without asking the service, with the status that it would give for a missing
      // sign-in.
      if (!session.token()) return { ok: false, status: 401 };
      if (!(audio instanceof Uint8Array) || audio.length === 0) return { ok: false, message: 'empty' };
      return change('voice enroll failed', async (base, token) => {
        const answer = await apiClient.voiceEnroll(base, token, audio, { language: text(language) });
        // This must follow the await: when enrolling fails, the former voice still holds and its
        // clips remain right.
        ports.forgetClips();
        // Only the provider goes into the log, not the whole answer.
        logger.info(`voice enrolled: ${JSON.stringify(isRecord(answer) ? answer.provider : null)}`);
        return answer;
      });
    },
    'voice-delete': () =>
      change('voice delete failed', async (base, token) => {
        const answer = await apiClient.voiceDelete(base, token);
        ports.forgetClips();
        return answer;
      }),
  };
}
