import type { AgentCard } from '../shared/agents';

export type OpenCard = ReturnType<typeof createOpenCard>;

export interface OpenCardPorts {
  /** Null: it is closed. */
  publish(card: AgentCard | null): void;
  isMuted(): boolean;
}

/** The one card that there is at a time. */
export function createOpenCard({ publish, isMuted }: OpenCardPorts) {
  let current: AgentCard | null = null;

  function show(next: AgentCard | null): void {
    current = next && Object.freeze({ ...next, muted: isMuted() });
    publish(current);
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
  };
}
