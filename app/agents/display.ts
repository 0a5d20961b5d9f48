import type { Logger } from '../core/logger';
import { steadyNow } from '../core/steady-clock';
import type { AgentCard, AgentPhase } from '../shared/agents';
import type { PillState } from '../shared/pill';

/** The dictation that turned out to be a request. */
export interface AgentTake {
  /** When its key went up. */
  readonly endedAt: number;
  /** No newer dictation has it. */
  readonly ownsPill: boolean;
}

export interface CardDisplayPorts {
  logger: Pick<Logger, 'info'>;
  pill: {
    push(name: 'hud-agent', card: AgentCard | null): void;
    sendHud(state: 'agent' | 'idle'): void;
    hudLastState(): PillState;
  };
  send(push: 'agent-state', card: AgentCard | null): void;
  recordingActive(): boolean;
  /** Shows what there is to wait for, or nothing. */
  rest(): void;
}

/** Brings the card into the pill, past whatever a dictation has to say there. */
export function createCardDisplay(ports: CardDisplayPorts) {
  const { logger, pill } = ports;
  let phase: AgentPhase | null = null;
  /** The next card comes for the dictation that the pill says it is writing. */
  let isClaimed = false;

  return {
    publish(card: AgentCard | null): void {
      if (phase !== (card?.phase ?? null)) logger.info(`agent card: ${card?.phase ?? 'closed'}`);
      phase = card?.phase ?? null;
      // Before the state that shows it.
      pill.push('hud-agent', card);
      ports.send('agent-state', card);
      const takesOver = isClaimed;
      isClaimed = false;
      if (ports.recordingActive()) return;
      const state = pill.hudLastState();
      if (!card) {
        if (state === 'agent') pill.sendHud('idle');
        return;
      }
      const isBusy = state === 'recording' || state === 'done' || (state === 'processing' && !takesOver);
      // Otherwise it comes when the pill is at rest again.
      if (!isBusy && state !== 'agent') pill.sendHud('agent');
    },

    /** A dictation went to an agent: its card may take the pill from "Writing…", within this turn of the event loop. */
    settle({ endedAt, ownsPill }: AgentTake): void {
      logger.info(`dictation went to the agent in ${steadyNow() - endedAt}ms; nothing inserted`);
      isClaimed = ownsPill;
      setImmediate(() => {
        isClaimed = false;
        if (pill.hudLastState() === 'processing' && !ports.recordingActive()) ports.rest();
      });
    },
  };
}
