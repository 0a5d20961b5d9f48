import type { Dispatcher } from 'undici';
import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import { isRecord } from '../../core/records';
import type { InTheirName } from '../../service/account-call';
import type { CallQA, CallRecord, CallSummary } from '../../shared/calls';
import type { CallsCore } from '../session/core';
import type { Assistant } from '../session/parts';
import type { CallRun } from '../session/run';
import { errorOf, linesToSend, millisIn, momentsIn, wordsIn } from './answers';
import { createLook } from './look';

export interface AssistantWays extends CallsCore {
  cloudWanted(): boolean;
  inTheirName: InTheirName;
  /** Keeps its connections while a call goes on. */
  pool: Dispatcher;
}

export interface AssistantPorts extends AssistantWays {
  /** Fails without an answer, and when the service refuses. */
  ask(what: 'summary' | 'ask' | 'highlights', json: object, timeoutMs: number): Promise<unknown>;
  /** Of its answers. */
  language(call?: CallRecord | null): string;
}

const SUMMARY_TIMEOUT_MS = 60_000;
const ASK_TIMEOUT_MS = 45_000;
const MOST_POINTS = 5;
const MOST_LETTERS = 1000;

/** The last words of a call are still being heard at its end. */
const SUM_UP_AFTER_MS = 9000;
const LEAST_LINES = 3;

/** The service sums calls up, answers questions about them, and finds what matters in them. */
export function createAssistant(ways: AssistantWays): Assistant {
  const { logger, session, settings, callsLog, inTheirName, apiRequest, apiClient, pool: dispatcher } = ways;
  const ports: AssistantPorts = {
    ...ways,
    ask: (what, json, timeoutMs) =>
      inTheirName((base, token) =>
        apiRequest(base, 'POST', `/v1/calls/cloud/${what}`, { token, json, timeoutMs, dispatcher }),
      ),
    language: (call) => settings.current().uiLanguage.split('-')[0] || call?.to || 'en',
  };
  const underWay = new Set<string>();

  async function sumUp(id: string, call: CallRecord, after = ''): Promise<CallSummary> {
    const lang = ports.language(call);
    const lines = linesToSend(call.lines);
    const answer = await ports.ask('summary', { lines, lang }, SUMMARY_TIMEOUT_MS);
    const { gist, points, ms } = isRecord(answer) ? answer : {};
    const told = momentsIn(points)
      .slice(0, MOST_POINTS)
      .filter(({ text }) => text);
    const summary = { gist: wordsIn(gist), points: told, lang, made: new Date().toISOString() };
    callsLog().setSummary(id, summary);
    ports.send('calls-summary', { id, summary });
    logger.info(`calls: summed up in ${millisIn(ms)} ms, ${told.length} points${after}`);
    return summary;
  }

  async function callsSummary(id: string, after?: string): ReturnType<Assistant['callsSummary']> {
    const call = callsLog().read(id);
    if (!call) return { ok: false, error: 'gone' };
    if (!session.token()) return { ok: false, error: 'signin' };
    if (linesToSend(call.lines).length === 0) return { ok: false, error: 'empty' };
    if (underWay.has(id)) return { ok: false, error: 'busy' };
    underWay.add(id);
    try {
      return { ok: true, summary: await sumUp(id, call, after) };
    } catch (failure) {
      logger.info(`calls: no summary (${reasonOf(failure)})`);
      return { ok: false, error: errorOf(failure) };
    } finally {
      underWay.delete(id);
    }
  }

  async function saveNote(body: string): Promise<boolean> {
    try {
      await inTheirName((base, token) => apiClient.noteCreate(base, token, { title: '', body }));
      return true;
    } catch (failure) {
      logger.warn(`calls: the note was not saved (${reasonOf(failure)})`);
      return false;
    }
  }

  async function answer(q: string, call: CallRecord | null): Promise<CallQA> {
    const asked = { lines: linesToSend(call?.lines ?? []), question: q, lang: ports.language(), qa: call?.qa ?? [] };
    const told = await ports.ask('ask', asked, ASK_TIMEOUT_MS);
    const { answer: a, note: body, at, ms } = isRecord(told) ? told : {};
    const note = wordsIn(body);
    const saved = note !== '' && (await saveNote(note));
    const made = note && (saved ? ', a note made' : ', a note NOT made');
    logger.info(`calls: asked about the call - answered in ${millisIn(ms)} ms${made}`);
    const moments = (Array.isArray(at) ? at : []).filter(
      (time): time is number => typeof time === 'number' && time >= 0,
    );
    return { q, a: wordsIn(a), note, at: moments, asked: new Date().toISOString(), saved };
  }

  function sumUpLater({ id, isTheirs }: CallRun): void {
    const isUnwanted = () => !ways.cloudWanted() || !isTheirs() || settings.current().privateByDefault;
    if (isUnwanted() || process.env.MURVO_CALLS_SUMMARY === '0') return;
    const sum = () => {
      const call = callsLog().read(id);
      if (!call || call.summary || isUnwanted() || linesToSend(call.lines).length < LEAST_LINES) return;
      quietly(() => callsSummary(id, ' (after the call)'));
    };
    setTimeout(sum, SUM_UP_AFTER_MS).unref();
  }

  return {
    callsSummary: (id) => callsSummary(id),

    async callsAsk(given, question) {
      const q = question.trim().slice(0, MOST_LETTERS);
      if (!q) return { ok: false, error: 'empty' };
      if (!session.token()) return { ok: false, error: 'signin' };
      const last = ways.shown();
      const id = given || (last?.isTheirs() ? last.id : '');
      try {
        const qa = await answer(q, id ? callsLog().read(id) : null);
        if (id) callsLog().addQA(id, qa);
        return { ok: true, id, qa };
      } catch (failure) {
        logger.info(`calls: the question got no answer (${reasonOf(failure)})`);
        return { ok: false, error: errorOf(failure) };
      }
    },

    begin(run) {
      const look = createLook(ports, run);
      return {
        end() {
          look.end();
          sumUpLater(run());
        },
      };
    },
  };
}
