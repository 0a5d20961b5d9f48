/*
 * Takes a dictation from its samples to a finished reply: recognises the speech, offers the words
 * to an agent, has them written, then pastes and reports the text. The handler runs through
 * dictate and answer, and a Job carries the sound, the options, the id of the kept copy and a
 * claimed agent listen between the steps. When hearing fails or finds no words, the recording can
 * go to the service instead. The kept copy is dropped only when the dictation has been passed on
 * or dealt with, so a break midway leaves it in the store.
 */
import { randomUUID } from 'node:crypto';
import type { AccountStateMachine } from '../../account/account-state';
import type { Agents, ListenTake } from '../../agents';
import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import type { Logger } from '../../core/logger';
import type { PasteOutcome } from '../../insertion/auto-paste';
import type { DictateReply, DictationResult } from '../../shared/dictation';
import type { Settings } from '../../shared/settings';
import { RATE } from '../../shared/sound';
import type { AgentHandoff } from '../agent-handoff';
import { type DictateOptions, paramsFor, readChoices } from '../choices';
import type { Dictate } from '../dictate';
import type { Kept } from '../kept';
import type { LastDictation, Outcome } from '../outcome';
import type { Editor, Written } from './editor';
import { create, type LocalTake, type LocalTakeResult, MAX_PIECE_S, type Recognize } from './local-take';
import { bytesOf } from './local-takes';
import type { Reports } from './reports';

/** What the page hands over when this computer is to hear a dictation. */
export interface LocalSound {
  /** It has heard most of it already; null when the samples were not streamed. */
  live: LocalTake | null;
  /**
   * One value per 1/RATE second. They feed the copy on disk even when a live take does the
   * hearing; when empty, nothing is kept and hear throws.
   */
  samples: Float32Array;
  /** For the service. Null when the page never hands it over. */
  recording(): Promise<Uint8Array | null>;
}

export interface DictateHerePorts {
  logger: Pick<Logger, 'info' | 'warn' | 'error'>;
  t(key: string): string;
  settings(): Settings;
  account: Pick<AccountStateMachine, 'accountCanAct' | 'setState' | 'reachable' | 'refreshAccount'>;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
  /**
   * Asked once, right after the samples were kept; when true, the dictation stops there without a
   * message.
   */
  leaving(): boolean;
  recognizer(sourceLanguage: string | undefined): Recognize;
  write: Editor;
  reports: Reports;
  /** Reports what was written here, and fetches the person's words. */
  report(): Promise<unknown>;
  outcome: Outcome;
  kept: Kept;
  agents: Agents;
  handoff: Pick<AgentHandoff, 'localAgentEligible' | 'settle'>;
  autoPaste(text: string, historyId: string | null | undefined): Promise<PasteOutcome>;
  rememberLangPair(spoken: string | undefined, written: string | undefined): void;
  /** The service hears it. */
  handleDictate: Dictate['handleDictate'];
}

/**
 * What hear gives back, whether one recogniser call or a whole take produced it. Empty text is a
 * valid result and leads to noWords; a failure is thrown instead.
 */
interface Heard {
  text: string;
  /** As far as the recogniser tells it. */
  lang?: string;
  seconds: number;
  /** What the person had to wait for it. */
  earMs: number;
}

/** One dictation on its way. */
interface Job {
  sound: LocalSound;
  options: DictateOptions;
  /** The copy of its samples on disk. */
  keptId: string | null;
  /** The agent that the recording is for. */
  listening: ListenTake | null;
}

/** A shorter silence was meant to be one. */
const SPEECH_S = 1.2;
/** A container with next to nothing in it. */
const LEAST_BYTES = 2000;

/** A dictation that this computer hears. Where it cannot, the service hears it after all. */
export function createDictateHere(ports: DictateHerePorts) {
  const { logger, t, outcome, account, agents, handoff, settings } = ports;
  const { pendingStore, keptInFlight, setKeptForRetry } = ports.kept;

  // Puts the raw samples in the pending store with the choices and the time needed to run them
  // again. Gives null when there are no samples, so the rest of the code must cope with a job that
  // has no copy. The owner is left out of the metadata when nobody is signed in.
  function keep({ samples }: LocalSound, options: DictateOptions): string | null {
    const { owner, recordedAt } = options.take;
    if (samples.length === 0) return null;
    const meta = { opts: readChoices(options), recordedAt, ...(owner && { owner }) };
    return pendingStore.keep(bytesOf(samples), meta, 'pcm');
  }

  const forget = ({ keptId }: Job) => {
    if (keptId) pendingStore.forget(keptId);
  };

  /** A model's memory grows with the square of what it hears at once. */
  function inPieces(samples: Float32Array, recognize: Recognize): LocalTake {
    const take = create(recognize);
    take.push(samples);
    return take;
  }

  // Sound without a live take that fits in one piece goes to the recogniser in a single call, and
  // a failure there goes straight to unheard. Everything else runs as a take, which gets a second
  // chance.
  async function hear({ sound, options }: Job): Promise<Heard> {
    const { live, samples } = sound;
    if (samples.length === 0) throw new Error('no samples reached the ear');
    const recognize = ports.recognizer(options.sourceLanguage);
    if (!live && samples.length <= MAX_PIECE_S * RATE) {
      const { text, lang, ms } = await recognize(samples);
      return { text, lang, seconds: samples.length / RATE, earMs: ms };
    }
    const take = live ?? inPieces(samples, recognize);
    const heardBy = ({ text, lang, seconds, ms }: LocalTakeResult) => ({ text, lang, seconds, earMs: ms });
    try {
      return heardBy(await take.finish());
    } catch (failure) {
      logger.warn(`local take failed (${reasonOf(failure)}); the ear hears what is missing again`);
      // The take keeps the pieces it already has, so only the missing ones are heard again. A
      // second failure is not caught here; answer turns it into unheard.
      return heardBy(await take.finish(true));
    }
  }

  /** It keeps the recording by itself. */
  function toService(job: Job, recording: Uint8Array): Promise<DictateReply> {
    // Shown before the call, so the person learns why the wait goes on. The options lose their
    // keptId because the local copy is given up just below, as soon as the call has been made and
    // without waiting for the reply.
    outcome.busy(job.options.take, t('hudHeardOnline'));
    const reply = ports.handleDictate(recording, {
      ...job.options,
      keptId: undefined,
      agentListen: job.listening,
    });
    forget(job);
    return reply;
  }

  // The way out when the local recogniser has failed. Any recording that is not empty goes to the
  // service. Without one, a dictation with a copy is marked for retry and the reply says kept;
  // without a copy it simply fails.
  async function unheard(job: Job, failure: unknown): Promise<DictateReply> {
    const { keptId, options, sound } = job;
    logger.warn(`local ear failed (${reasonOf(failure)}); the cloud hears this one`);
    const recording = await sound.recording();
    if (recording && recording.byteLength > 0) return toService(job, recording);
    logger.warn('the recording did not arrive; nothing to send to the cloud');
    const { take } = options;
    if (!keptId) {
      outcome.dictationFinished(take, { ok: false });
      return { ok: false, status: 0, message: t('hudFailed') };
    }
    // A damaged model stays damaged, and nobody wants to read of it every few seconds.
    if (options.keptId) pendingStore.leaveToPerson(keptId);
    else pendingStore.bump(keptId);
    // Done on a first failure and on a failed retry alike. The two differ in the store call above:
    // options.keptId is set only when this run was itself a retry.
    setKeptForRetry(keptId, take.owner);
    const message = t('hudKeptUnheard');
    outcome.dictationFinished(take, { ok: false, error: message, keptId });
    return { ok: false, status: 0, message, kept: true };
  }

  async function noWords(job: Job, { seconds }: Heard): Promise<DictateReply> {
    // Both limits must be met before the service gets a second listen. With 0.8 s of silence the
    // recording is not even asked for; with 1.2 s and a reachable service it is, but 2000 bytes or
    // fewer still end as no words.
    if (seconds >= SPEECH_S && account.reachable()) {
      const recording = await job.sound.recording();
      if (recording && recording.byteLength > LEAST_BYTES) {
        logger.info(`local ear heard no words in ${seconds.toFixed(1)} s; the cloud hears this one`);
        return toService(job, recording);
      }
    }
    logger.info('local ear heard no words; nothing pasted');
    // The listen was already claimed in dictate, so the desk has to be told that no words will
    // come for it.
    if (job.listening) quietly(() => agents.desk.act('dismiss', {}));
    outcome.nothingComes(job.options.take);
    forget(job);
    return { ok: true, result: { final_text: '', raw_text: '' } };
  }

  /** Null: the words are for no agent. */
  async function toAgent({ listening, options }: Job, text: string): Promise<DictateReply | null> {
    // A claimed listen takes all the words, so the text is searched for a call name only without
    // one, and only where the options allow an agent.
    const match = !listening && handoff.localAgentEligible(options) ? agents.addressed(text) : null;
    if (!listening && !match) return null;
    const { desk } = agents;
    const { sourceLanguage: language } = paramsFor(options, settings());
    const app = (await options.madeIn) ?? '';
    handoff.settle(options.take);
    const target = options.keepInApp ? 'window' : 'field';
    // Not awaited: the reply goes back while the desk works. If the owner has changed, the desk
    // gets nothing, yet the reply still says addressed, so the words are not pasted either.
    quietly(() => {
      // Whoever has signed in meanwhile has other agents.
      if (options.take.owner !== ports.owner()) return;
      if (listening) return desk.listenText(listening, text, { language });
      if (match) return desk.localAddressed(match, { target, language, app });
    });
    const lone = match?.lone === true;
    logger.info(`local ear: the dictation went to the agent${lone ? ' (the call name alone)' : ''}`);
    const own = agents.client.snapshot().murvoAgentId ?? '';
    // The listen's own connection comes first, then the key of the matched agent. A match with the
    // key 'murvo' stands for the built-in agent, whose id comes from the snapshot, or is empty if
    // there is none.
    const connection_id = listening?.connectionId ?? (match && match.key !== 'murvo' ? match.key : own);
    return {
      ok: true,
      result: { id: '', final_text: '', raw_text: text, ear: 'local', addressed: { connection_id, lone } },
    };
  }

  // Finishes a written text: paste, report, drop the copy, announce the end. The copy goes only
  // after the paste call has settled, so if that call throws, the samples are still in the store.
  async function land(job: Job, { text: raw, earMs }: Heard, written: Written): Promise<DictateReply> {
    const { options } = job;
    const { take, keepInApp } = options;
    const { id, text, language, corrected, writerMs, by } = written;
    const result: DictationResult = {
      id,
      raw_text: raw,
      final_text: text,
      ...(by === 'service' && { corrected_text: corrected }),
      language,
      ear: 'local',
      earMs,
      writerMs,
      ...(by === 'here' && { here: true }),
      ...(by === 'nobody' && { offline: true }),
    };
    if (!text.trim()) {
      outcome.nothingComes(take);
      forget(job);
      return { ok: true, result };
    }
    // Null in two cases: the text has no journal id, as with everything written on this computer,
    // or another person has signed in since and the id is not in their journal.
    const historyId = (take.owner === ports.owner() && id) || null;
    const paste = keepInApp ? null : await ports.autoPaste(text, historyId);
    const { sourceLanguage: source, outputLanguage } = paramsFor(options, settings());
    const output = outputLanguage || null;
    const dictation: LastDictation = {
      text,
      raw,
      historyId,
      source,
      spoken: language,
      output,
      ear: 'local',
      earMs,
      writerMs,
    };
    // Ties the queued report to the facts remembered further down; both must carry the same id.
    const clientId = randomUUID();
    // Texts by the service are not queued. A private dictation is queued with both texts empty, so
    // that it happened is reported but not what was said. The language 'auto' is sent as null.
    if (by !== 'service') {
      ports.reports.add({
        client_id: clientId,
        raw_text: options.private ? '' : raw,
        final_text: options.private ? '' : text,
        source_lang: source === 'auto' ? null : source,
        at_ms: Date.now(),
        ...(take.owner && { owner: take.owner }),
      });
    }
    forget(job);
    const ms = outcome.dictationFinished(take, { ok: true, dictation, paste, degraded: by === 'nobody' });
    // Must follow dictationFinished, which returns the ms stored here. Text written with the
    // service away gets no such entry.
    if (by === 'here') {
      const app = paste?.ok ? paste.app : null;
      ports.reports.remember(clientId, { dictation, app, facts: { ear: 'local', ms, earMs, writerMs } });
    }
    ports.rememberLangPair(source, outputLanguage);
    if (by === 'service') quietly(account.refreshAccount);
    // With the service away there is no point in reporting now; the entry stays queued for a later
    // report.
    const reported = by === 'nobody' ? null : ports.report();
    // The window will look for it in the journal.
    if (options.keptId) await reported;
    return { ok: true, result };
  }

  // The order matters: silence is settled first, then agents get their chance, and only words
  // meant for nobody else reach the editor. An agent's words are therefore never rewritten or
  // pasted.
  async function answer(job: Job): Promise<DictateReply> {
    const { options, sound } = job;
    let heard: Heard;
    try {
      heard = await hear(job);
    } catch (failure) {
      return unheard(job, failure);
    }
    const when = sound.live ? ' after the stop' : '';
    logger.info(`local ear: ${heard.seconds.toFixed(1)} s of speech heard in ${heard.earMs} ms${when}`);
    if (!heard.text) return noWords(job, heard);
    const addressed = await toAgent(job, heard.text);
    if (addressed) {
      forget(job);
      return addressed;
    }
    const written = await ports.write(heard, options);
    if ('text' in written) return land(job, heard, written);
    // Without a session the samples wait for the next one.
    if (written.status !== 401) forget(job);
    // Reached when the service refused the text. Apart from a 401 the copy is gone by now, since
    // the same request would be refused again.
    outcome.dictationFinished(options.take, { ok: false });
    return written;
  }

  async function dictate(sound: LocalSound, options: DictateOptions): Promise<DictateReply> {
    // Kept before any check, so neither quitting nor a missing login loses the samples. A retry
    // brings its own keptId and is not stored twice.
    const keptId = options.keptId ?? keep(sound, options);
    if (ports.leaving()) return { ok: false, status: 0, message: '' };
    if (!account.accountCanAct()) {
      sound.live?.cancel();
      account.setState('auth');
      outcome.dictationFinished(options.take, { ok: false });
      return { ok: false, status: 401, message: 'Please log in.' };
    }
    // A retry must not take a listen that was opened for something being said now.
    const listening = options.keptId ? null : agents.desk.claimListen();
    if (keptId) keptInFlight.add(keptId);
    try {
      // The await is needed: without it the finally block would run at once and the copy would
      // stop counting as in flight while it is still being heard.
      return await answer({ sound, options, keptId, listening });
    } finally {
      if (keptId) keptInFlight.delete(keptId);
    }
  }

  /** Never fails: the window waits for the reply, and the pill for the end. */
  return async function handleDictateLocal(sound: LocalSound, options: DictateOptions): Promise<DictateReply> {
    try {
      return await dictate(sound, options);
    } catch (failure) {
      logger.error(`dictation broke off: ${failure instanceof Error ? failure.stack : failure}`);
      outcome.dictationFinished(options.take, { ok: false });
      return { ok: false, status: 0, message: t('hudFailed') };
    }
  };
}
