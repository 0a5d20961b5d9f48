import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { LastDictation } from '../dictation/outcome';
import type { ApiClient } from '../service/api-client';
import type { AuthedCall } from '../service/replies';
import type { Settings } from '../shared/settings';
import type { PillVerbs } from '../shared/verbs';

export interface LastDictationPorts {
  logger: Pick<Logger, 'warn'>;
  session: { token(): string | null; owner(): string | null };
  accountCanAct(): boolean;
  settings(): Pick<Settings, 'defaultTone' | 'defaultAudience'>;
  authedCall: AuthedCall;
  apiClient: Pick<ApiClient, 'rewrite' | 'history'>;
}

type Restyle = PillVerbs['restyle'];

export type LastDictationKeeper = ReturnType<typeof createLastDictation>;

const nothing = (): LastDictation => ({ text: '', raw: '', historyId: null, source: 'auto', output: null });
const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Belongs to the person who spoke it: somebody else who signs in finds none. */
export function createLastDictation(ports: LastDictationPorts) {
  const { logger, session, authedCall, apiClient } = ports;
  let last = { of: session.owner(), dictation: nothing() };
  let recalled: { of: string | null; done: Promise<void> } | null = null;
  let rewrites = 0;

  const current = () => (last.of === session.owner() ? last.dictation : nothing());

  function set(dictation: LastDictation): void {
    last = { of: session.owner(), dictation };
  }

  async function readJournal(): Promise<void> {
    const owner = session.owner();
    const reply = await authedCall((base, token) => apiClient.history(base, token, 1), {});
    const items = reply.ok && Array.isArray(reply.body.items) ? reply.body.items : [];
    const newest: unknown = items[0];
    if (!isRecord(newest) || current().text || session.owner() !== owner) return;
    const raw = text(newest.raw_text);
    set({ ...current(), text: text(newest.final_text) || raw, raw, historyId: text(newest.id) || null });
  }

  return {
    current,
    set,

    /** After a restart the journal knows it. Asked once for each person. */
    recall(): Promise<void> {
      if (current().text || !session.token()) return Promise.resolve();
      if (recalled?.of !== session.owner()) recalled = { of: session.owner(), done: readJournal() };
      return recalled.done;
    },

    /** The same words in another way. */
    async restyle(kind: Restyle['payload']['kind'], id: string): Promise<Restyle['reply']> {
      if (!ports.accountCanAct()) return { ok: false, error: 'not signed in' };
      const dictation = current();
      const base = (dictation.raw || dictation.text).trim();
      if (!base) return { ok: false, error: 'nothing to rewrite' };
      const { defaultTone, defaultAudience } = ports.settings();
      const request = {
        text: base,
        source_language: dictation.source || 'auto',
        output_language: kind === 'lang' ? id : dictation.output,
        tone: kind === 'tone' ? id : defaultTone || 'none',
        audience: kind === 'audience' ? id : defaultAudience || 'none',
        role: kind === 'role' && id !== 'none' ? id : null,
      };
      rewrites += 1;
      const rewrite = rewrites;
      const reply = await authedCall((url, token) => apiClient.rewrite(url, token, request), {});
      if (!reply.ok) {
        logger.warn(`hud restyle failed: ${reply.message || `HTTP ${reply.status}`}`);
        return { ok: false, error: 'rewrite failed' };
      }
      const rewritten = text(reply.body.final_text) || text(reply.body.text);
      if (!rewritten.trim()) return { ok: false, error: 'empty' };
      // Into the record that was asked about: a newer dictation has one of its own.
      if (rewrite === rewrites) dictation.text = rewritten;
      return { ok: true, text: rewritten, historyId: dictation.historyId };
    },
  };
}
