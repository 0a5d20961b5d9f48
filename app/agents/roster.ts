import { quietly } from '../core/background';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { Method, RequestOptions } from '../service/api-request';
import type { AgentRecord, AgentsSnapshot } from '../shared/agents';
import type { CallNames } from './call-name';
import { textOf } from './events';
import { isUnavailable, statusOrReason } from './refusals';
import type { SavedAgents, ThreadLine } from './saved';

export interface RosterPorts {
  logger: Pick<Logger, 'info'>;
  saved: SavedAgents;
  callNames: Pick<CallNames, 'setServed' | 'resetServed'>;
  /** In the account's name. Whoever is refused is signed out by it. */
  request(method: Method, path: string, options?: Omit<RequestOptions, 'token'>): Promise<unknown>;
}

interface ListedAgent extends AgentRecord {
  threadId: string | null;
}

interface List extends Required<Omit<AgentsSnapshot, 'agents'>> {
  agents: readonly ListedAgent[];
  /** When it was read; 0 for never. */
  at: number;
}

export type Roster = ReturnType<typeof createRoster>;

const FRESH_MS = 600_000;
const TIMEOUT_MS = 15_000;

const UNREAD: List = { agents: [], enabled: null, callNames: false, murvoAgentId: null, available: null, at: 0 };

function readAgent(found: Record<string, unknown>): ListedAgent {
  return {
    id: textOf(found.id),
    name: textOf(found.name),
    kind: textOf(found.kind),
    primary: found.primary === true,
    online: found.online === true,
    callName: textOf(found.call_name) || null,
    answersAsMurvo: found.answers_as_murvo === true,
    threadId: textOf(found.thread_id) || null,
  };
}

/** The person's agents, as the service lists them. */
export function createRoster({ logger, saved, callNames, request }: RosterPorts) {
  let list = UNREAD;
  /** A list that was asked for before is another account's. */
  let accounts = 0;

  const find = (id: string | null) => list.agents.find((agent) => agent.id === id);

  async function refresh(): Promise<void> {
    const mine = accounts;
    let answer: unknown;
    try {
      answer = await request('GET', '/v1/agents', { timeoutMs: TIMEOUT_MS });
    } catch (failure) {
      if (mine === accounts && isUnavailable(failure)) list = { ...list, available: false, at: Date.now() };
      logger.info(`agents: agents list not read (${statusOrReason(failure)})`);
      throw failure;
    }
    if (mine === accounts) take(isRecord(answer) ? answer : {});
  }

  function take({ agents: listed, enabled, call_names: served, murvo_agent_id: murvo }: Record<string, unknown>) {
    const agents = (Array.isArray(listed) ? listed : []).filter(isRecord).map(readAgent);
    const own = agents.find(({ answersAsMurvo }) => answersAsMurvo) ?? agents.find(({ kind }) => kind === 'builtin');
    list = {
      agents,
      enabled: Boolean(enabled),
      callNames: served !== undefined && served !== null,
      murvoAgentId: textOf(murvo) || own?.id || null,
      available: true,
      at: Date.now(),
    };
    callNames.setServed(served);
    // A new topic may have been begun on another device.
    for (const { id, threadId } of agents) if (threadId) saved.follow(id, threadId);
    saved.keepOnly(agents.map(({ id }) => id));
    saved.save();
  }

  /** What the person calls their further agents. */
  const extras = (): ReadonlyMap<string, string> =>
    new Map(
      list.agents.flatMap(({ id, callName }) =>
        id && id !== list.murvoAgentId && callName?.trim() ? [[id, callName]] : [],
      ),
    );
  const threadIdOf = (id: string) => saved.thread(id).threadId ?? find(id)?.threadId ?? null;
  /** One that is reached over a channel remembers by itself. */
  const historyOf = (id: string): readonly ThreadLine[] =>
    find(id)?.kind === 'channel' ? [] : saved.thread(id).history;

  return {
    refresh,
    isOld: () => Math.abs(Date.now() - list.at) > FRESH_MS,
    /** There is nobody to wait for: the service sends no dictation to an agent either. */
    isEmpty: () => list.available === false || (list.enabled === false && list.agents.length === 0),
    outdate(): void {
      list = { ...list, at: 0 };
    },
    unavailable(): void {
      list = { ...list, available: false };
    },
    /** The service has just sent a dictation to an agent, whatever the last list said. */
    provedWrong(): void {
      if (list.available === false || list.enabled === false) list = { ...list, available: true, enabled: true, at: 0 };
    },
    forget(): void {
      accounts += 1;
      list = UNREAD;
      callNames.resetServed();
    },

    snapshot: (): AgentsSnapshot => {
      const { agents, at: _, ...told } = list;
      return { ...told, agents: agents.map(({ threadId: _, ...shown }) => shown) };
    },
    extras,
    threadIdOf,
    historyOf,
    agentName: (id: string | null): string | null =>
      id !== null && id === list.murvoAgentId ? 'Murvo' : find(id)?.name || null,
    /** For a dictation that may turn out to be a request to one of them. */
    agentContext() {
      const ids = [...extras().keys(), ...(list.murvoAgentId ? [list.murvoAgentId] : [])];
      return Object.fromEntries(ids.map((id) => [id, { thread_id: threadIdOf(id), history: historyOf(id) }]));
    },

    murvoAgentId: () => list.murvoAgentId,
    /** Made for whoever has none. */
    async murvoAgent(): Promise<string> {
      if (!list.murvoAgentId) await refresh().catch(() => {});
      if (list.murvoAgentId) return list.murvoAgentId;
      const mine = accounts;
      const answer = await request('POST', '/v1/agents/builtin', { json: {}, timeoutMs: TIMEOUT_MS });
      const made = readAgent(isRecord(answer) && isRecord(answer.agent) ? answer.agent : {});
      if (!made.id || mine !== accounts) throw new Error('no Murvo agent');
      const others = list.agents.filter(({ id }) => id !== made.id);
      list = { ...list, agents: [...others, made], murvoAgentId: made.id };
      quietly(refresh);
      return made.id;
    },
  };
}
