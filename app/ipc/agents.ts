import { type Agents, agentCards } from '../agents';
import { isRecord } from '../core/records';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import { text } from './clean';

export interface AgentPorts {
  agents: Agents;
  accountCanAct(): boolean;
  settings(): { readonly agentMuted: boolean };
  agentSpeechPlayed(gen: number): void;
}

export const agentHandlers = (ports: AgentPorts): Pick<RequestHandlers, 'agent-state' | 'agent-call'> => {
  const cards = agentCards(ports.agents);
  return {
    // Asked by every page that opens, which is no reason to make them.
    'agent-state': () => ({
      ok: true,
      card: cards.card(),
      muted: ports.settings().agentMuted === true,
      agents: ports.agents.agentClientInst()?.snapshot() ?? null,
    }),
    'agent-call': ({ verb, payload }) =>
      ports.accountCanAct()
        ? cards.act(text(verb), isRecord(payload) ? payload : {})
        : { ok: false, error: 'not signed in' },
  };
};

export const agentReports = (ports: AgentPorts): Pick<OneWayHandlers, 'agent-speak-done'> => ({
  'agent-speak-done': ({ gen }) => ports.agentSpeechPlayed(Number(gen)),
});
