import type { Background } from '../core/background';
import type { Logger } from '../core/logger';
import { statusOf } from '../service/answers';
import type { AgentCard, AgentReply } from '../shared/agents';
import type { RelayClient } from './client';
import type { OpenCard } from './open-card';
import { errorCode, isOffline } from './refusals';
import type { Roster } from './roster';

export interface SendingPorts {
  logger: Pick<Logger, 'info'>;
  background: Background;
  client: Pick<RelayClient, 'postTurn'>;
  roster: Pick<Roster, 'agentName' | 'murvoAgent'>;
  open: OpenCard;
  /** The agent has the request. */
  follow(card: AgentCard, turnId: string, threadId: string | null): void;
}

export interface PendingTurn {
  text?: string;
  audio?: Uint8Array;
  sourceLanguage: string;
}

/** Brings the requests to the agents that the service has not begun by itself. */
export function createSending({ logger, background, client, roster, open, follow }: SendingPorts) {
  /** What did not reach the service, by its card. */
  const unsent = new Map<string, PendingTurn>();

  async function send(card: AgentCard, turn: PendingTurn): Promise<void> {
    unsent.delete(card.id);
    try {
      const connectionId = card.connectionId ?? (await roster.murvoAgent());
      if (!open.isThere(card)) return;
      const posted = await client.postTurn(connectionId, { ...turn, clientTurnId: card.id });
      if (!open.isThere(card)) return;
      const sent = {
        ...card,
        connectionId,
        agentName: roster.agentName(connectionId) ?? card.agentName,
        request: turn.text ?? posted.transcript,
        language: posted.language && posted.language !== 'auto' ? posted.language : card.language,
      };
      if (posted.turnId) follow(sent, posted.turnId, posted.threadId);
      else open.put({ ...sent, phase: 'failed', error: 'agent_error', done: true });
    } catch (failure) {
      if (open.isThere(card)) notSent(card, turn, failure);
    }
  }

  function notSent(card: AgentCard, turn: PendingTurn, failure: unknown) {
    const status = statusOf(failure);
    if (status === 401 && open.isOpen(card)) return open.show(null);
    if (isOffline(failure)) {
      unsent.set(card.id, turn);
      logger.info('agent card: the request did not reach the server; Retry sends it again');
      return open.change(card, { phase: 'offline', canRetry: true });
    }
    const code = errorCode(failure);
    logger.info(`agent card: the request was refused (HTTP ${status}${code && ` ${code}`})`);
    open.change(card, { phase: 'failed', error: code || `http_${status}`, done: true });
  }

  return {
    send,
    /** As the same turn: the service may have taken it after all. */
    retryTurn(): AgentReply {
      const card = open.current();
      const turn = card && unsent.get(card.id);
      if (card?.phase !== 'offline' || !turn) return { ok: false, error: 'nothing_to_retry' };
      const again: AgentCard = { ...card, phase: 'sending', canRetry: false };
      open.show(again);
      background('sending a request again', () => send(again, turn));
      return { ok: true };
    },
    /** Without a card: all of them. */
    forget(card?: AgentCard): void {
      if (card) unsent.delete(card.id);
      else unsent.clear();
    },
  };
}
