/*
 * Turns recognised words into the final text. If the settings ask for no translation, manner,
 * audience or role, the text is made on this computer; otherwise the service is asked to rewrite
 * it. When the service is away or fails, the words are still returned, marked "nobody", so the
 * dictation is not lost. Only an expired session or a refusal gives a failed reply instead of a
 * text.
 */
import { NO_TRANSLATION } from '../../core/constants';
import type { Logger } from '../../core/logger';
import { isRecord } from '../../core/records';
import { finish, languageOf } from '../../models/cleaning/as-said';
import type { AccountCall } from '../../service/account-call';
import { ApiError, isRefusal } from '../../service/answers';
import type { ApiClient } from '../../service/api-client';
import type { DictateParams } from '../../service/dictation-form';
import type { DictateReply } from '../../shared/dictation';
import type { Settings } from '../../shared/settings';
import { type DictateOptions, paramsFor } from '../choices';
import { causeOf } from '../retries';

export interface EditorPorts {
  logger: Pick<Logger, 'info'>;
  settings(): Settings;
  /** Whether the service answered last time. */
  reachable(): boolean;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
  accountCall: AccountCall;
  apiClient: Pick<ApiClient, 'rewrite'>;
  /** With that person's own words. */
  withWords(text: string, owner: string | null): string;
}

/**
 * The caller tells this from a refusal by the presence of text, so text must be set even when it
 * is empty.
 */
export interface Written {
  /** "nobody": the text needed the service, which was away. */
  by: 'here' | 'service' | 'nobody';
  text: string;
  /** The journal's; empty while it has none. */
  id: string;
  /**
   * Set only for "service", and only if its answer held a string.
   */
  corrected?: string;
  /** The one that was spoken. */
  language: string;
  /**
   * Zero for "nobody", even if time was spent on a failed call.
   */
  writerMs: number;
}

interface Heard {
  text: string;
  earMs: number;
  /** The language, where the recogniser names it. */
  lang?: string;
}

export type Editor = ReturnType<typeof createEditor>;

const AS_SPOKEN = ['', 'same', NO_TRANSLATION];
const NONE = ['', 'none'];

/**
 * A missing language counts as spoken, and case is ignored: undefined and 'Same' are true, 'de' is
 * false.
 */
const isAsSpoken = (written = '') => AS_SPOKEN.includes(written.toLowerCase());

/** Only the service translates and has a manner. */
const needsService = ({ tone = '', outputLanguage, audience = '', role = '' }: DictateParams) =>
  !isAsSpoken(outputLanguage) ||
  ![...NONE, 'verbatim'].includes(tone) ||
  !NONE.includes(audience) ||
  !NONE.includes(role);

/** Makes the text of what this computer has heard: by itself where nothing else is asked for. */
export function createEditor(ports: EditorPorts) {
  const { logger, settings } = ports;

  // Puts in the owner's words first, then tidies unless the tone is verbatim. A chosen language
  // wins; with 'auto' the recogniser's is used, and failing that one worked out from the text. So
  // 'auto' with lang 'de' finishes as 'de'.
  function writeHere(heard: Heard, { tone, sourceLanguage = 'auto' }: DictateParams, owner: string | null): string {
    const text = ports.withWords(heard.text, owner);
    if (tone === 'verbatim') return text;
    return finish(text, sourceLanguage === 'auto' ? (heard.lang ?? languageOf(text)) : sourceLanguage);
  }

  // Sends the raw words, without the person's own words applied. Choices that were left empty are
  // spelled out as 'auto', 'none' or null, and keep is false only for a private dictation.
  const ask = (text: string, earMs: number, { isPrivate, ...params }: DictateParams) =>
    ports.accountCall(
      async (base, token) => {
        const answer = await ports.apiClient.rewrite(base, token, {
          text,
          source_language: params.sourceLanguage || 'auto',
          output_language: isAsSpoken(params.outputLanguage) ? null : params.outputLanguage,
          tone: params.tone || 'none',
          audience: params.audience || 'none',
          role: params.role || null,
          keep: isPrivate !== true,
          family: 'auto',
          client_note: `desktop-ear ${Math.round(earMs)}ms`,
        });
        // An answer of the wrong shape counts as a failure, so it can't pass for an empty
        // dictation.
        if (!isRecord(answer) || typeof answer.final_text !== 'string') throw new Error('the answer holds no text');
        const { id, final_text, corrected_text, source_language } = answer;
        return { id, final_text, corrected_text, source_language };
      },
      (failure) => ({ failure }),
    );

  /** Gives the text, or why the service refuses to write it. */
  return async function write(
    heard: Heard,
    options: DictateOptions,
  ): Promise<Written | (DictateReply & { ok: false })> {
    const { text, earMs } = heard;
    const { owner } = options.take;
    const params = paramsFor(options, settings());
    const spoken = params.sourceLanguage;
    const since = performance.now();
    const passed = () => Math.round(performance.now() - since);
    // Decided before reachability is looked at, so plain dictations work the same with or without
    // a connection.
    if (!needsService(params)) {
      const written = writeHere(heard, params, owner);
      logger.info(`local ear: written here in ${passed()} ms`);
      return { by: 'here', text: written, id: '', language: spoken, writerMs: passed() };
    }

    let cause = 'the service is away';
    // Whoever has signed in meanwhile has another journal.
    if (ports.reachable() && owner === ports.owner()) {
      const answer = await ask(text, earMs, params);
      // The answer holds either the text or a failure, and this check tells them apart. Fields
      // other than final_text have not been checked yet, hence the type tests below.
      if ('final_text' in answer) {
        const { id, final_text, corrected_text, source_language } = answer;
        logger.info(`local ear: the writer answered in ${passed()} ms`);
        return {
          by: 'service',
          text: final_text,
          id: typeof id === 'string' ? id : '',
          corrected: typeof corrected_text === 'string' ? corrected_text : undefined,
          language: typeof source_language === 'string' && source_language ? source_language : spoken,
          writerMs: passed(),
        };
      }
      const { failure } = answer;
      // A null failure means there is no valid session. The 401 matters to the caller, which keeps
      // the samples for that status alone.
      if (failure === null) return { ok: false, status: 401, message: 'Session expired. Please log in again.' };
      if (isRefusal(failure)) return { ok: false, status: failure.status, message: failure.message };
      // Anything that is neither a lost session nor a refusal does not stop the dictation; it only
      // names the cause for the log.
      cause = failure instanceof ApiError ? `HTTP ${failure.status}` : causeOf(failure);
    }
    logger.info(`local ear: written offline (${cause}); queued to be counted`);
    // The person's words are put in, but nothing is translated or tidied: a German sentence meant
    // to become English comes out in German.
    return { by: 'nobody', text: ports.withWords(text, owner), id: '', language: spoken, writerMs: 0 };
  };
}
