import type { AgentCard } from '../shared/agents';
import { follow } from './card';
import type { RelayEvent } from './events';

export type OpenCard = ReturnType<typeof createOpenCard>;

export interface OpenCardPorts {
  /** Null: it is closed. */
  publish(card: AgentCard | null): void;
  isMuted(): boolean;
}

/** It could not be sent, its answer is still to come, or nobody has taken the text that came. */
const isOwed = ({ done, canRetry, canInsert, copied, turnId }: AgentCard) =>
  done ? canInsert && !copied : canRetry || turnId !== null;

/** Only an open card's text goes in by itself. */
const held = (card: AgentCard): AgentCard =>
  card.phase === 'inserting' ? { ...card, phase: 'answered', canInsert: true } : card;

/** The one card that is open at a time. What it has given way to comes back behind it, when there is something to say. */
export function createOpenCard({ publish, isMuted }: OpenCardPorts) {
  let current: AgentCard | null = null;
  let behind: readonly AgentCard[] = [];

  function show(next: AgentCard | null): void {
    if (current && next && current.id !== next.id && isOwed(held(current))) behind = [...behind, held(current)];
    current = next && Object.freeze({ ...next, muted: isMuted() });
    publish(current);
    if (!current) bringNext();
  }

  function bringNext(): void {
    const next = behind.find(({ done, canRetry }) => done || canRetry);
    behind = behind.filter((card) => card !== next);
    if (next) show(next);
  }

  const isOpen = ({ id }: AgentCard) => current?.id === id;

  return {
    current: () => current,
    /** Null closes it. */
    show,
    /** To be asked after every wait: another card may have taken its place. */
    isOpen,
    /** A card that is no longer open stays as it was. */
    change(card: AgentCard, changes: Partial<AgentCard>): void {
      if (current && isOpen(card)) show({ ...current, ...changes });
    },

    /** False: none of the cards behind is concerned. */
    heardBehind(event: RelayEvent): boolean {
      const card = behind.find(({ turnId }) => turnId !== null && turnId === event.turnId);
      if (!card || event.type.startsWith('approval')) return false;
      const next = held(follow(card, event));
      behind = behind.map((other) => (other === card ? next : other));
      if (!current) bringNext();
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
