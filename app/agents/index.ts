import type { AgentCard, AgentReply, AgentsSnapshot } from '../shared/agents';
import type { AddressedVerdict } from '../shared/dictation';
import type { CallNameMatch } from './call-name';

/** The relay's client. */
export interface AgentClient {
  snapshot(): AgentsSnapshot;
  /** Polls for this account; the same one again changes nothing. */
  start(account: string): void;
  stop(options?: { forget: boolean }): void;
  nudge(): void;
}

/** The recording that the call name alone has asked for; cancelled once its card was dismissed. */
export interface ListenTake {
  readonly connectionId?: string;
  readonly cancelled?: boolean;
}

export interface AgentDesk {
  recordingStarted(): void;
  claimListen(): ListenTake | null;
  listenAudio(take: ListenTake, audio: Uint8Array, options: { sourceLanguage: string }): unknown;
  dictationFields(clientTurnId: string): Readonly<Record<string, string>>;
  cloudAddressed(
    verdict: AddressedVerdict,
    options: { clientTurnId: string; target: 'window' | 'field'; app: string },
  ): unknown;
  /** What this computer has heard itself. */
  listenText(take: ListenTake, text: string, options: { language: string }): unknown;
  localAddressed(match: CallNameMatch, options: { target: 'window' | 'field'; language: string; app: string }): unknown;
  reset(): void;
  card(): AgentCard | null;
  /** What the card's buttons ask for. */
  act(verb: string, payload: object): AgentReply | Promise<AgentReply>;
}

export interface Agents {
  /** None before their first use. */
  agentClientInst(): AgentClient | null;
  agentDeskInst(): AgentDesk | null;
  /** Made on first use; none where there are no agents. */
  agents(): AgentClient | null;
  agentDesk(): AgentDesk | null;
  /** Judges the words as they were heard; null: they are no request. */
  addressed(text: string): CallNameMatch | null;
  /** Lets the agent's card take the pill over. */
  settleForAgent(take: { readonly endedAt: number }): void;
}

/** Every dictation is an ordinary one. */
export const agentsOff: Agents = {
  agentClientInst: () => null,
  agentDeskInst: () => null,
  agents: () => null,
  agentDesk: () => null,
  addressed: () => null,
  settleForAgent: () => {},
};

/** The card alone, for those who show it. */
export const agentCards = ({ agentDesk, agentDeskInst }: Agents): Pick<AgentDesk, 'card' | 'act'> => ({
  card: () => agentDeskInst()?.card() ?? null,
  act: (verb, payload) => agentDesk()?.act(verb, payload) ?? { ok: false, error: 'unknown verb' },
});
