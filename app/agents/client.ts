import { quietly } from '../core/background';
import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import { ApiError, statusOf } from '../service/answers';
import { type Method, pathSegment, type RequestOptions } from '../service/api-request';
import { formOf } from '../service/dictation-form';
import type { SoundAnswer } from '../service/sound-request';
import type { AgentRecord, AgentsSnapshot } from '../shared/agents';
import type { CallNames } from './call-name';
import { eventsIn, type RelayEvent, textOf } from './events';
import { localClock } from './local-clock';
import type { SavedAgents, ThreadLine } from './saved';

export interface AgentClientPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  saved: SavedAgents;
  callNames: Pick<CallNames, 'setServed' | 'resetServed'>;
  /** In the account's name. Whoever is refused is signed out by it. */
  request(method: Method, path: string, options?: Omit<RequestOptions, 'token'>): Promise<unknown>;
  fetchSound(timeoutMs: number, path: string, json: object): Promise<SoundAnswer>;
  onEvent(event: RelayEvent): void;
  /** What was asked before is not for this one. */
  accountChanged(): void;
}

export interface TurnToPost {
  /** The same id sent again is the same turn. */
  clientTurnId: string;
  text?: string;
  audio?: Uint8Array;
  sourceLanguage: string;
}

export interface PostedTurn {
  turnId: string;
  threadId: string | null;
  /** What the service has heard. */
  transcript: string;
  language: string;
}

interface ListedAgent extends AgentRecord {
  threadId: string | null;
}

interface Roster extends Required<Omit<AgentsSnapshot, 'agents'>> {
  agents: readonly ListedAgent[];
  /** When it was read; 0 for never. */
  at: number;
}

export type RelayClient = ReturnType<typeof createAgentClient>;

/** The service holds a quiet poll that long. The time-out is only for a connection that is dead. */
const POLL_WAIT_S = 25;
const POLL_TIMEOUT_MS = 45_000;
const BACKOFF_MS = [1000, 3000, 8000, 20_000, 60_000];
const RECHECK_MS = 600_000;
const AGENTS_FRESH_MS = 600_000;
const SHORT_MS = 15_000;
const VOICE_MS = 30_000;
const TURN_TEXT_MAX = 8000;
const VOICE_TEXT_MAX = 600;
const EARLY_KEEP = 40;
const OURS_KEEP = 50;
/** Of one turn. Whoever is asked for an approval too early would never see it. */
const TURN_EVENTS = /^(reply\.(done|partial)|progress|turn\.failed|waiting|delivered|approval(\.\w+)?)$/;

const UNREAD: Roster = {
  agents: [],
  enabled: null,
  callNames: false,
  murvoAgentId: null,
  available: null,
  at: 0,
};

/** What the service calls the reason of a refusal. */
export function errorCode(failure: unknown): string {
  const body = failure instanceof ApiError && isRecord(failure.body) ? failure.body : {};
  return textOf(body.error) || (isRecord(body.detail) ? textOf(body.detail.error) : '');
}

/** The service itself has not answered. */
export const isOffline = (failure: unknown): boolean => !(failure instanceof ApiError && failure.fromService);

const statusOrReason = (failure: unknown) => (statusOf(failure) > 0 ? `HTTP ${statusOf(failure)}` : reasonOf(failure));
const isUnavailable = (failure: unknown) => statusOf(failure) === 503 && !isOffline(failure);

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

/**
 * The way to the person's agents. There is one for the whole program: the service keeps a single poll for each device,
 * and a second would cut the first off.
 */
export function createAgentClient(ports: AgentClientPorts) {
  const { logger, saved, callNames, request } = ports;
  let roster = UNREAD;
  let running = false;
  /** Whatever was asked for an older one is not for this account, or comes too late. */
  let generation = 0;
  let wake: (() => void) | null = null;
  /** Turns that this computer has started. */
  let ours: readonly string[] = [];
  /** An agent may begin before the answer to the dictation is here that tells of its turn. */
  let early: readonly RelayEvent[] = [];

  const agent = (id: string | null) => roster.agents.find((listed) => listed.id === id);
  const threadIdOf = (id: string) => saved.thread(id).threadId ?? agent(id)?.threadId ?? null;
  /** One that is reached over a channel remembers by itself. */
  const historyOf = (id: string): readonly ThreadLine[] =>
    agent(id)?.kind === 'channel' ? [] : saved.thread(id).history;

  /** What the person calls their further agents. */
  const extras = (): ReadonlyMap<string, string> =>
    new Map(
      roster.agents.flatMap(({ id, callName }) =>
        id && id !== roster.murvoAgentId && callName?.trim() ? [[id, callName]] : [],
      ),
    );

  async function refreshAgents(): Promise<void> {
    const mine = generation;
    let answer: unknown;
    try {
      answer = await request('GET', '/v1/agents', { timeoutMs: SHORT_MS });
    } catch (failure) {
      if (mine === generation && isUnavailable(failure)) roster = { ...roster, available: false, at: Date.now() };
      logger.info(`agents: agents list not read (${statusOrReason(failure)})`);
      throw failure;
    }
    if (mine === generation) takeList(isRecord(answer) ? answer : {});
  }

  function takeList({ agents: list, enabled, call_names: served, murvo_agent_id: murvo }: Record<string, unknown>) {
    const agents = (Array.isArray(list) ? list : []).filter(isRecord).map(readAgent);
    const own = agents.find(({ answersAsMurvo }) => answersAsMurvo) ?? agents.find(({ kind }) => kind === 'builtin');
    roster = {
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

  async function murvoAgent(): Promise<string> {
    if (!roster.murvoAgentId) await refreshAgents().catch(() => {});
    if (roster.murvoAgentId) return roster.murvoAgentId;
    const mine = generation;
    const answer = await request('POST', '/v1/agents/builtin', { json: {}, timeoutMs: SHORT_MS });
    const made = readAgent(isRecord(answer) && isRecord(answer.agent) ? answer.agent : {});
    if (!made.id || mine !== generation) throw new Error('no Murvo agent');
    const others = roster.agents.filter(({ id }) => id !== made.id);
    roster = { ...roster, agents: [...others, made], murvoAgentId: made.id };
    if (made.threadId && !saved.thread(made.id).threadId) saved.follow(made.id, made.threadId);
    saved.save();
    quietly(refreshAgents);
    return made.id;
  }

  /** What the service does not keep for this computer. */
  function remember({ type, connectionId, threadId, data }: RelayEvent): void {
    if (type === 'user.message') saved.add(connectionId, threadId, 'user', textOf(data.text));
    if (type === 'reply.done' || type === 'agent.message') {
      saved.add(connectionId, threadId, 'agent', textOf(data.text));
    }
    if (type === 'thread.reset' && connectionId) saved.reset(connectionId, threadId);
    if (type === 'agent.removed' && connectionId) saved.drop(connectionId);
    if (type === 'agent.removed' || type === 'agent.paired') quietly(refreshAgents);
  }

  function dispatch(event: RelayEvent): void {
    if (event.turnId && TURN_EVENTS.test(event.type) && !ours.includes(event.turnId)) {
      early = [...early, event].slice(-EARLY_KEEP);
    }
    try {
      ports.onEvent(event);
    } catch (failure) {
      logger.warn(`agents: listener failed: ${reasonOf(failure)}`);
    }
  }

  function handle(answer: unknown): void {
    const { events, live, cursor } = isRecord(answer) ? answer : {};
    for (const event of eventsIn(events)) {
      remember(event);
      dispatch(event);
    }
    for (const event of eventsIn(live)) dispatch(event);
    // It deletes the events on the service, so it comes last.
    saved.moveCursor(cursor);
    saved.save();
  }

  function pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer);
        wake = null;
        resolve();
      };
      const timer = setTimeout(end, ms);
      wake = end;
    });
  }

  const poll = () =>
    request('GET', `/v1/agents/events?after=${saved.cursor()}&wait=${POLL_WAIT_S}`, { timeoutMs: POLL_TIMEOUT_MS });

  /** Ends by itself as soon as it is not the one of the current generation. */
  async function loop(mine: number): Promise<void> {
    const isOver = () => mine !== generation;
    let failures = 0;
    while (!isOver()) {
      if (Date.now() - roster.at > AGENTS_FRESH_MS) await refreshAgents().catch(() => {});
      if (isOver()) return;
      if (roster.available === false || (roster.enabled === false && roster.agents.length === 0)) {
        await pause(RECHECK_MS);
        if (!isOver()) roster = { ...roster, at: 0 };
        continue;
      }
      try {
        const answer = await poll();
        if (isOver()) return;
        failures = 0;
        handle(answer);
      } catch (failure) {
        if (isOver()) return;
        if (isUnavailable(failure)) {
          roster = { ...roster, available: false };
          continue;
        }
        const ms = BACKOFF_MS[failures] ?? 60_000;
        failures += 1;
        logger.info(`agents: events poll failed (${statusOrReason(failure)}); again in ${ms} ms`);
        await pause(ms);
      }
    }
  }

  function stop({ forget = false } = {}): void {
    if (running) logger.info('agents: polling stopped');
    running = false;
    generation += 1;
    wake?.();
    ours = [];
    early = [];
    if (!forget) return;
    roster = UNREAD;
    callNames.resetServed();
    saved.forget();
  }

  function ensurePolling(): void {
    if (!running) return;
    // The service has just sent a dictation to an agent, whatever the last list said.
    if (roster.available === false || roster.enabled === false) {
      roster = { ...roster, available: true, enabled: true, at: 0 };
    }
    wake?.();
  }

  return {
    /** Polls for this account; the same one again changes nothing. */
    start(account: string): void {
      if (!saved.openFor(account)) {
        stop();
        roster = UNREAD;
        ports.accountChanged();
      }
      if (running) return;
      running = true;
      generation += 1;
      logger.info('agents: polling for events');
      quietly(() => loop(generation));
    },
    stop,
    nudge: () => wake?.(),
    ensurePolling,

    snapshot: (): AgentsSnapshot => {
      const { agents, at: _, ...told } = roster;
      return { ...told, agents: agents.map(({ threadId: _, ...shown }) => shown) };
    },
    extras,
    murvoAgentId: () => roster.murvoAgentId,
    murvoAgent,
    agentName: (id: string | null): string | null =>
      id !== null && id === roster.murvoAgentId ? 'Murvo' : agent(id)?.name || null,

    /** For a dictation that may turn out to be a request to one of them. */
    agentContext() {
      const ids = [...extras().keys(), ...(roster.murvoAgentId ? [roster.murvoAgentId] : [])];
      return Object.fromEntries(ids.map((id) => [id, { thread_id: threadIdOf(id), history: historyOf(id) }]));
    },

    /** This computer has started the turn. Gives what the agent has said in it already. */
    adopt(turn: {
      connectionId: string | null;
      turnId: string;
      threadId: string | null;
      request: string;
    }): RelayEvent[] {
      const { connectionId, turnId, threadId, request } = turn;
      ours = [...ours, turnId].slice(-OURS_KEEP);
      if (connectionId && threadId) saved.follow(connectionId, threadId);
      const missed = early.filter((event) => event.turnId === turnId);
      early = early.filter((event) => event.turnId !== turnId);
      saved.add(connectionId, threadId, 'user', request, missed.filter(({ type }) => type === 'reply.done').length);
      saved.save();
      return missed;
    },

    async postTurn(id: string, { clientTurnId, text = '', audio, sourceLanguage }: TurnToPost): Promise<PostedTurn> {
      const { tz, localTime } = localClock();
      const threadId = threadIdOf(id);
      const history = historyOf(id);
      const form = formOf({
        ...(audio
          ? { audio: { bytes: audio, name: 'turn.webm', mime: 'audio/webm' } }
          : { text: text.slice(0, TURN_TEXT_MAX) }),
        client_turn_id: clientTurnId,
        ...(threadId && { thread_id: threadId }),
        spoke: 'true',
        origin: 'call_name',
        ...(tz && { tz }),
        local_time: localTime,
        ...(history.length > 0 && { history: JSON.stringify(history) }),
        ...(sourceLanguage && { source_language: sourceLanguage }),
      });
      const timeoutMs = audio ? 120_000 : 30_000;
      const answer = await request('POST', `/v1/agents/${pathSegment(id)}/turns`, { form, timeoutMs });
      ensurePolling();
      const { turn_id, thread_id, transcript, language } = isRecord(answer) ? answer : {};
      return {
        turnId: textOf(turn_id),
        threadId: textOf(thread_id) || null,
        transcript: textOf(transcript).trim(),
        language: textOf(language),
      };
    },

    async decide(approvalId: string, decision: 'approve' | 'deny', connectionId: string | null, always: boolean) {
      await request('POST', `/v1/agents/approvals/${pathSegment(approvalId)}`, {
        json: {
          decision,
          ...(connectionId && { connection_id: connectionId }),
          ...(always && decision === 'approve' && { always }),
        },
        timeoutMs: SHORT_MS,
      });
    },

    /** A sentence in the agent's voice, or why this computer has to say it itself. */
    async voice(sentence: string, answerId: string, language: string | null): Promise<Uint8Array | string> {
      const { ok, status, type, bytes } = await ports.fetchSound(VOICE_MS, '/v1/agents/voice', {
        text: sentence.slice(0, VOICE_TEXT_MAX),
        answer_id: answerId,
        ...(language && { language }),
      });
      if (ok && type.includes('audio')) return bytes;
      const told = readJson(bytes);
      if (ok && told.use_phone_voice) return textOf(told.reason) || 'unavailable';
      throw new Error(`agent voice: HTTP ${status}`);
    },
  };
}

function readJson(bytes: Uint8Array): Record<string, unknown> {
  try {
    const read: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isRecord(read) ? read : {};
  } catch {
    return {};
  }
}
