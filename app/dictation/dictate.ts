/*
 * Takes a finished recording to its end: sent to the service and written where the person types,
 * given to an agent, or kept on disk for later. A recording from the page enters through the
 * `dictate` request, one from disk through `handleDictate` with its `keptId`, and both then take
 * the same path. A copy is put on disk before anything is sent and deleted once an answer settles
 * the matter, so a failure in between need not cost the person their words. The take carries the
 * owner from the time of speaking, which is compared with whoever is signed in when the answer
 * comes.
 */
import { randomUUID } from 'node:crypto';
import type { AccountStateMachine } from '../account/account-state';
import type { Agents, ListenTake } from '../agents';
import { quietly } from '../core/background';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { PasteOutcome } from '../insertion/auto-paste';
import { ApiError, isPutOff, isRefusal } from '../service/answers';
import type { DictateParams } from '../service/dictation-form';
import type { RequestHandlers } from '../shared/channels';
import type { DictateReply, DictationResult } from '../shared/dictation';
import type { Settings } from '../shared/settings';
import type { AgentHandoff } from './agent-handoff';
import { type DictateOptions, paramsFor, readChoices } from './choices';
import type { Kept } from './kept';
import type { LiveTakes } from './live-takes';
import type { Outcome } from './outcome';
import type { Recording } from './recording';
import { OtherAccount, type SendRecording } from './request';
import { causeOf, isConnectionFailure } from './retries';
import type { Take } from './take';

/**
 * What the dictation needs from the rest of the program. The ports that are functions, such as
 * `settings`, `owner` and `leaving`, are asked at the moment of use, because their answers can
 * change while a request is under way.
 */
export interface DictatePorts {
  logger: Logger;
  t(key: string): string;
  settings(): Settings;
  account: Pick<AccountStateMachine, 'accountCanAct' | 'setState' | 'refreshAccount'>;
  outcome: Outcome;
  kept: Kept;
  send: SendRecording;
  recordingEnded: Recording['recordingEnded'];
  claimLiveTake: LiveTakes['claimLiveTake'];
  agents: Agents;
  handoff: Pick<AgentHandoff, 'agentEligible' | 'claimDictatedApp' | 'settle'>;
  autoPaste(text: string, historyId: string | null | undefined): Promise<PasteOutcome>;
  rememberLangPair(spoken: string | undefined, written: string | undefined): void;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
  /** The program quits, and no answer would reach it. */
  leaving(): boolean;
}

export type Dictate = ReturnType<typeof createDictate>;

/** What happens to a recording once it is over: sent, written where the person types, and answered to the window. */
export function createDictate(ports: DictatePorts) {
  const { logger, t, outcome, account, kept, agents, handoff, settings } = ports;
  const { pendingStore, keptInFlight } = kept;

  // Stores the sound with the choices, the time and the owner, if there is one. `readChoices`
  // strips the rest of the options, such as the take and the promise in `madeIn`, which mean
  // nothing to a later run. The id it gives can be null, and callers then go on without a copy.
  const keep = (audio: Uint8Array, options: DictateOptions) =>
    pendingStore.keep(audio, {
      opts: readChoices(options),
      recordedAt: options.take.recordedAt,
      ...(options.take.owner && { owner: options.take.owner }),
    });

  // The sound goes to the agent and is neither transcribed here nor pasted. The reply therefore
  // has empty texts, and `addressed` tells the window where the words went. Listening is not
  // awaited.
  function toListeningAgent(listening: ListenTake, audio: Uint8Array, { take, ...choices }: DictateOptions) {
    handoff.settle(take);
    const { sourceLanguage } = paramsFor(choices, settings());
    quietly(() => agents.desk.listenAudio(listening, audio, { sourceLanguage }));
    const addressed = { connection_id: listening.connectionId ?? '', lone: false };
    return { ok: true as const, result: { id: '', final_text: '', raw_text: '', addressed } };
  }

  async function dictate(audio: Uint8Array, given: DictateOptions): Promise<DictateReply> {
    const { take } = given;
    // Claimed before any check, so that the early ways out below can cancel the stream.
    const live = ports.claimLiveTake(given.liveSerial);
    if (ports.leaving()) {
      live?.cancel();
      // A recording that came from disk has its copy already; a second one would be sent twice.
      if (!given.keptId) keep(audio, given);
      return { ok: false, status: 0, message: '' };
    }
    if (!account.accountCanAct()) {
      live?.cancel();
      // The session ran out while they spoke. It goes out when the same person signs in again.
      if (!given.keptId && take.owner) keep(audio, given);
      account.setState('auth');
      outcome.dictationFinished(take, { ok: false });
      return { ok: false, status: 401, message: 'Please log in.' };
    }
    // Undefined means that nobody has decided yet, so the desk is asked; null means that it was
    // decided against. A recording from disk does not ask, or an old one could answer an agent
    // that is listening now.
    const listening = given.agentListen === undefined && !given.keptId ? agents.desk.claimListen() : given.agentListen;
    if (listening) {
      live?.cancel();
      return toListeningAgent(listening, audio, given);
    }

    const mayBeForAgent = handoff.agentEligible(given);
    // An id that came with the recording is used again, so that the agents recognise a second
    // sending. A new one is made just for a recording that may be for an agent.
    const clientTurnId = given.clientTurnId ?? (mayBeForAgent ? randomUUID() : undefined);
    const options = clientTurnId ? { ...given, clientTurnId } : given;
    // Comes after the id is chosen, so that the copy carries it too, and before the sending, so
    // that there is a copy if that fails.
    const keptId = options.keptId ?? keep(audio, options);
    const agent = mayBeForAgent && clientTurnId ? agents.desk.dictationFields(clientTurnId) : null;
    const params = { ...paramsFor(options, settings()), agent };
    // Marks the copy as being sent, so that Retry or the health poll does not send it a second
    // time. The mark goes in `finally`, after `failed` has decided what becomes of the copy.
    if (keptId) keptInFlight.add(keptId);
    const size = Math.round(audio.byteLength / 1024);
    logger.info(`recording handed over: ${size} KB${keptId ? ', kept until its text lands' : ''}`);

    let result: DictationResult;
    try {
      result = await ports.send(audio, { take, live, params, keptId });
      if (keptId) {
        pendingStore.forget(keptId);
        logger.info(`kept recording ${keptId} got through`);
      }
    } catch (failure) {
      return failed(failure, take, keptId);
    } finally {
      if (keptId) keptInFlight.delete(keptId);
    }
    // The service found that the words were meant for an agent, so they are not pasted. `madeIn`
    // is awaited here because the agent is told which app the words were spoken in.
    if (mayBeForAgent && clientTurnId && result.addressed) {
      const app = (await options.madeIn) ?? '';
      const target = options.keepInApp ? 'window' : 'field';
      handoff.settle(take);
      // Whoever has signed in meanwhile has other agents.
      if (take.owner === ports.owner()) agents.desk.cloudAddressed(result.addressed, { clientTurnId, target, app });
      return { ok: true, result };
    }
    return written(result, options, params);
  }

  // Blank text ends the take quietly, with no paste and no journal entry, but the reply is still a
  // success.
  async function written(result: DictationResult, options: DictateOptions, params: DictateParams) {
    const { take } = options;
    const { id, final_text: final, raw_text: raw, language, degraded } = result;
    if (!final.trim()) {
      logger.info('dictation produced no text; nothing pasted');
      outcome.nothingComes(take);
      return { ok: true as const, result };
    }
    // Whoever has signed in meanwhile has another journal.
    const historyId = (take.owner === ports.owner() && id) || null;
    // An older take's text too: the person did say the words.
    const paste = options.keepInApp ? null : await ports.autoPaste(final, historyId);
    const { sourceLanguage: source = 'auto', outputLanguage } = params;
    // Gaps are filled from the next best value: a blank raw text from the final one, a missing
    // language from the chosen source. With source "auto" and an answer in "en", `source` stays
    // "auto" and `spoken` is "en".
    const dictation = {
      text: final,
      raw: raw?.trim() || final,
      historyId,
      source,
      spoken: language || source,
      output: outputLanguage || null,
      ear: 'cloud' as const,
    };
    outcome.dictationFinished(take, { ok: true, dictation, paste, degraded });
    ports.rememberLangPair(source, outputLanguage);
    quietly(account.refreshAccount);
    return { ok: true as const, result };
  }

  // Decides what becomes of the copy. Another account's recording stays untouched for its owner,
  // and nothing is shown as an error. A refusal is final and deletes it, except for a first 401.
  // The others keep it and offer it for Retry.
  function failed(failure: unknown, take: Take, keptId: string | null): DictateReply {
    if (keptId && failure instanceof OtherAccount) {
      logger.info('recording kept until its account signs in again');
      outcome.nothingComes(take);
      return { ok: false, status: 0, message: t('dictationKept'), kept: true };
    }
    logger.warn(`dictation failed: ${describe(failure)}`);
    const reply = refusal(failure);
    if (!keptId || isRefusal(failure)) {
      // `refuse` notes the 401 on the copy and says whether it may stay for another try. If not,
      // or with any other refusal, the copy is deleted.
      if (keptId && !(reply.status === 401 && pendingStore.refuse(keptId))) pendingStore.forget(keptId);
      outcome.dictationFinished(take, { ok: false });
      return reply;
    }
    const neverArrived = isConnectionFailure(failure);
    // A recording that was put off may go again by itself, and so may one that never arrived. With
    // the rest, a timeout or a 503 for instance, the service may have the words already, so a
    // person has to decide.
    if (isPutOff(failure)) pendingStore.bump(keptId);
    else if (!neverArrived) pendingStore.leaveToPerson(keptId);
    kept.setKeptForRetry(keptId, take.owner);
    // Left undefined for a failure that the service itself reported, and the pill then uses its
    // general text. A 503 "busy" gives "busy" in the reply, while a proxy's page gives the text
    // about the kept recording in both places.
    const error = neverArrived || isForeign(failure) ? t('hudKeptRecording') : undefined;
    outcome.dictationFinished(take, { ok: false, error, keptId });
    return { ...reply, message: neverArrived ? t('dictationKept') : (error ?? reply.message), kept: true };
  }

  function refusal(failure: unknown): DictateReply & { ok: false } {
    if (!(failure instanceof ApiError)) return { ok: false, status: 0, message: t('networkError') };
    const { status, body, message } = failure;
    // Comes before the status is looked at: a 401 from a proxy says nothing about the session.
    if (isForeign(failure)) return { ok: false, status, message: t('networkError') };
    if (status === 401) return { ok: false, status, message: 'Session expired. Please log in again.' };
    // The body can be anything, so both levels are checked before the code inside is read.
    if (status === 400 && isRecord(body) && isRecord(body.detail) && body.detail.error === 'device_required') {
      logger.error('server rejected the request: device header missing');
      return { ok: false, status, message: 'This device could not be identified.' };
    }
    return { ok: false, status, message };
  }

  /** Never fails: the window waits for the reply, and the pill for the end. */
  async function handleDictate(audio: Uint8Array, options: DictateOptions): Promise<DictateReply> {
    try {
      return await dictate(audio, options);
    } catch (failure) {
      logger.error(`dictation broke off: ${failure instanceof Error ? failure.stack : failure}`);
      // The take has to be ended here as well, or the pill would go on waiting for a text.
      outcome.dictationFinished(options.take, { ok: false });
      return { ok: false, status: 0, message: t('hudFailed') };
    }
  }

  const requests: Pick<RequestHandlers, 'dictate'> = {
    // `readChoices` lets through just the choices it knows. The page can therefore not name a copy
    // on disk or pick an agent, and `agentListen` stays undefined, which leaves that to the desk.
    dictate: ({ audio, liveSerial, ...choices }) => {
      const take = ports.recordingEnded(liveSerial);
      // Anything that is not sound becomes an empty recording, so the take still runs through to
      // its end and gets a reply.
      const sound = audio instanceof Uint8Array ? audio : new Uint8Array();
      // Asked for now, while the answer is still far off, because the person may have changed to
      // another app by then. It is a promise and does not hold up the sending.
      const madeIn = handoff.claimDictatedApp();
      return handleDictate(sound, { ...readChoices(choices), take, liveSerial, madeIn });
    },
  };

  return { requests, handleDictate };
}

/** Of a proxy, say. Nobody can tell what has become of the recording. */
const isForeign = (failure: unknown): failure is ApiError => failure instanceof ApiError && !failure.fromService;

/**
 * Makes the reason for the log. A reply from elsewhere is given by its status alone, since its
 * message may be a whole web page. The number of tries is added from two on: 5 gives ", 5 tries",
 * while 1 or a missing number adds nothing.
 */
function describe(failure: unknown): string {
  if (isForeign(failure)) return `HTTP ${failure.status}, not from the service`;
  if (failure instanceof ApiError) return `HTTP ${failure.status}${failure.message ? ` — ${failure.message}` : ''}`;
  const tries = isRecord(failure) && Number(failure.attempts) > 1 ? `, ${failure.attempts} tries` : '';
  return `no response from the server — ${reasonOf(failure)} (${causeOf(failure)}${tries})`;
}
