import type { Agents } from '../agents';
import { isRecord } from '../core/records';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import { text } from './clean';

export interface AgentPorts {
  agents: Agents;
  accountCanAct(): boolean;
  settings(): { readonly agentMuted: boolean };
}

export const agentHandlers = ({
  agents: { client, desk },
  accountCanAct,
  settings,
}: AgentPorts): Pick<RequestHandlers, 'agent-state' | 'agent-call'> => ({
  'agent-state': () => ({
    ok: true,
    card: desk.card(),
    muted: settings().agentMuted === true,
    agents: client.snapshot(),
  }),
  'agent-call': ({ verb, payload }) =>
    accountCanAct() ? desk.act(text(verb), isRecord(payload) ? payload : {}) : { ok: false, error: 'not signed in' },
});

export const agentReports = ({ agents }: Pick<AgentPorts, 'agents'>): Pick<OneWayHandlers, 'agent-speak-done'> => ({
  'agent-speak-done': ({ gen }) => agents.agentSpeechPlayed(gen),
});
