import type { AgentCard } from '../shared/agents';
import { follow } from './card';
import type { RelayEvent } from './events';

export type OpenCard = ReturnType<typeof createOpenCard>;

export interface OpenCardPorts {
  /** Null: it is closed. */
  publish(card: AgentCard | null): void;
  isMuted(): boolean;
}

/** Something is still to come for the person, or nobody has taken the text that came. */
const isOwed = ({ phase, approval, done, canInsert, copied }: AgentCard) =>
  approval !== null || (done ? canInsert && !copied : phase !== 'listening' && phase !== 'approval');

/** There is something to read, or to press. */
const isReady = ({ approval, done, canRetry }: AgentCard) => approval !== null || done || canRetry;

/** Only an open card's text goes in by itself. */
const held = (card: AgentCard): AgentCard =>
  card.phase === 'inserting' ? { ...card, phase: 'answered', canInsert: true } : card;

/** It had come before anybody knew its request: to a card of its own, or to one that still has an answer to bring. */
const withoutQuestion = (cards: readonly AgentCard[], id: string): AgentCard[] =>
  cards
    .map((card) => (card.approval?.approvalId === id ? { ...card, approval: null } : card))
    .filter(({ phase, approval }) => phase !== 'approval' || approval);

/** The one card that is open at a time. What it has given way to comes back behind it, when there is something to say. */
export function createOpenCard({ publish, isMuted }: OpenCardPorts) {
  let current: AgentCard | null = null;
  let behind: readonly AgentCard[] = [];

  const isOpen = ({ id }: AgentCard) => current?.id === id;
  const findBehind = ({ id }: AgentCard) => behind.find((card) => card.id === id);

  function show(next: AgentCard | null): void {
    if (current && next && !isOpen(next) && isOwed(held(current))) behind = [...behind, held(current)];
    if (next?.approval) behind = withoutQuestion(behind, next.approval.approvalId);
    current = next && Object.freeze({ ...next, muted: isMuted() });
    publish(current);
    if (!current) bringNext();
  }

  function bringNext(): void {
    const next = behind.find(isReady);
    behind = behind.filter((card) => card !== next);
    if (next) show(next);
  }

  /** What has become of a card, wherever it lies. */
  function put(card: AgentCard): void {
    if (findBehind(card)) {
      behind = behind.map((other) => (other.id === card.id ? held(card) : other));
      if (!current) bringNext();
    } else show(card);
  }

  return {
    current: () => current,
    /** Null closes it. */
    show,
    put,
    /** To be asked after every wait: another card may have taken its place. */
    isOpen,
    /** Nobody has closed it. */
    isThere: (card: AgentCard) => isOpen(card) || findBehind(card) !== undefined,
    /** A card that was closed stays as it was. */
    change(card: AgentCard, changes: Partial<AgentCard>): void {
      const now = isOpen(card) ? current : findBehind(card);
      if (now) put({ ...now, ...changes });
    },

    /** False: it is not for a card behind the open one. */
    heardBehind(event: RelayEvent): boolean {
      const card = behind.find(({ turnId }) => turnId !== null && turnId === event.turnId);
      // An open card of the same agent asks at once.
      if (!card || (event.type === 'approval' && current?.connectionId === event.connectionId)) return false;
      put(follow(card, event));
      return true;
    },
    /** Its text went in while another one took its place. */
    placedBehind(card: AgentCard): void {
      behind = behind.filter(({ id }) => id !== card.id);
    },
    /** Without an agent: all of them. */
    forgetBehind(agent?: string): void {
      behind = agent ? behind.filter(({ connectionId }) => connectionId !== agent) : [];
    },
  };
}
