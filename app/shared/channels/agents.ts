import type { AgentCard, AgentReply, AgentsSnapshot } from '../agents';
import type { CallQA, CallRecord, CallRow, CallSummary, CallsStatus } from '../calls';
import type { EarStatus, ModelTier } from '../models';
import { answers, oneWay, request } from './define';

type Said<Data extends object> = ({ ok: true } & Data) | { ok: false; error: string };

const ear = answers<EarStatus>();
const calls = answers<CallsStatus>();

export const agentsMethods = {
  agentState: request(
    'agent-state',
    () => undefined,
    answers<{ ok: true; card: AgentCard | null; muted: boolean; agents: AgentsSnapshot }>(),
  ),
  agentCall: request(
    'agent-call',
    (verb: string, payload?: object) => ({ verb, payload: payload ?? {} }),
    answers<AgentReply>(),
  ),
  agentSpeakDone: oneWay('agent-speak-done', (gen: number) => ({ gen })),
  /** `withCard`: the graphics card's name is wanted too, and follows. */
  localEarStatus: request('local-ear-status', (withCard?: boolean) => ({ withCard }), ear),
  localEarDownload: request('local-ear-download', (tier?: ModelTier) => ({ tier }), ear),
  localEarCancel: request('local-ear-cancel', (tier?: ModelTier) => ({ tier }), ear),
  localEarRemove: request('local-ear-remove', (tier?: ModelTier) => ({ tier }), ear),
  callsStatus: request('calls-status', () => undefined, calls),
  callsStart: request('calls-start', () => undefined, calls),
  callsStop: request('calls-stop', () => undefined, calls),
  callsSetTier: request('calls-tier', (tier: string) => ({ tier }), calls),
  callsWarm: request('calls-warm', () => undefined, calls),
  callsTranslatorDownload: request('calls-translator-download', () => undefined, calls),
  callsTranslatorCancel: request('calls-translator-cancel', () => undefined, calls),
  callsTranslatorCheck: request('calls-translator-check', () => undefined, calls),
  /** Without a language: that of the subtitles. */
  callsVoiceDownload: request('calls-voice-download', (lang?: string) => ({ lang }), calls),
  callsVoiceCancel: request('calls-voice-cancel', (lang?: string) => ({ lang }), calls),
  callsReplyTest: request(
    'calls-reply-test',
    (down: unknown) => ({ down: Boolean(down) }),
    answers<{ ok: true; replying: boolean }>(),
  ),
  callsHistoryList: request(
    'calls-history-list',
    () => undefined,
    answers<{ ok: true; calls: CallRow[]; now: string | null }>(),
  ),
  callsHistoryRead: request(
    'calls-history-read',
    (id: string) => ({ id }),
    answers<{ ok: true; call: CallRecord } | { ok: false }>(),
  ),
  callsHistoryRemove: request('calls-history-remove', (id: string) => ({ id }), answers<{ ok: boolean }>()),
  callsSummary: request('calls-summary', (id: string) => ({ id }), answers<Said<{ summary: CallSummary }>>()),
  callsAsk: request(
    'calls-ask',
    (id: string, question: string) => ({ id, question }),
    answers<Said<{ id: string; qa: CallQA }>>(),
  ),
};
