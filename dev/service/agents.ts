/*
 * Plays two rule-driven agents for an account and keeps what they say until a device polls for it.
 * A dictation enters through `addressed`, which looks for a call name and hands the rest to
 * `answer`, where the first matching rule replies. Replies go through `tell` into the account's
 * desk, as a passing partial or a stored event, and then wake the waiting polls. Clearing the
 * clipboard is parked in the desk as an approval whose closure does the work later. Desks live in
 * memory, one for an account id, made on first use.
 */
import { randomUUID } from 'node:crypto';
import { type CallNameMatch, createCallNames, MURVO } from '../../app/agents/call-name';
import { MURVO_FORMS, SKIP_WORDS } from '../../app/agents/call-name-forms';
import type { Service } from './context';
import { mannerOf } from './journal';
import { type Account, newId } from './state';
import { punctuate, write } from './writing';

interface Envelope {
  type: string;
  connection_id: string;
  thread_id: string;
  turn_id: string;
  data: Record<string, unknown>;
}

export interface Turn {
  turn_id: string;
  thread_id: string;
  transcript: string;
  language: string;
}

export interface Agent {
  id: string;
  name: string;
  callName: string;
  thread: string;
}

export interface Desk {
  murvo: Agent;
  /** The recogniser knows no "Murvo". This one can be called by voice. */
  computer: Agent;
  /** Kept until a device has taken them in. */
  events: { cursor: number; envelope: Envelope }[];
  /** For whoever listens at this moment. */
  live: Envelope[];
  turns: Map<string, Promise<Turn>>;
  approvals: Map<string, { agent: Agent; turn: string; act(): string }>;
  /** One poll a device: a second one ends the first. */
  polls: Map<string, () => void>;
}

export interface Asked {
  id: string;
  /**
   * Read by position: characters 11 to 16 of "2025-03-01T14:05:00+01:00" give "14:05", the
   * speaker's own clock, with no conversion of zones.
   */
  localTime: string;
}

interface Request {
  account: Account;
  text: string;
  localTime: string;
  tell(type: string, data: Envelope['data']): void;
  ask(summary: string, detail: string, act: () => string): void;
}

export const CALL_NAMES = { murvo: MURVO_FORMS, skip: SKIP_WORDS, max_skip: 2 };

/**
 * A word's index plus one is its value. "count to five" finds index 4 and counts to 5; a bare
 * "count" or "count to eleven" finds -1, which makes 0 and so falls back to 10.
 */
const NUMBERS = 'one two three four five six seven eight nine ten'.split(' ');
const COUNT_MS = 300;
const MANNERS =
  'I am played by the small Murvo service and follow a few fixed rules. I can\n' +
  '- repeat: “repeat good morning”\n' +
  '- count: “count to five”\n' +
  '- write a short letter around your words: “write see you tomorrow”\n' +
  '- note something: “note buy milk”\n' +
  '- tell the time\n' +
  '- clear the shared clipboard, after asking';

export type Agents = ReturnType<typeof createAgents>;

/** Plays agents by plain rules, and says so. */
export function createAgents({ changed }: Pick<Service, 'changed'>) {
  const desks = new Map<string, Desk>();
  const callNames = createCallNames();

  const written = (account: Account, words: string) =>
    write(punctuate([words]), mannerOf(account, { tone: 'none', english: true }));

  /** The first that fits answers. The recogniser may hear "right" for "write". */
  const rules: [RegExp, (request: Request, words: string) => void][] = [
    [
      /^(?:write|right|type)\b(.+)/is,
      ({ account, tell }, words) => {
        const letter = ['Hello,', written(account, words), `Best wishes\n${account.name || 'Murvo'}`].join('\n\n');
        tell('reply.done', { text: 'Your letter is written.', insert: letter });
      },
    ],
    [/^repeat\b(.+)/is, ({ account, tell }, words) => tell('reply.done', { text: written(account, words) })],
    [/^count\b(?:.*\b(\w+))?/is, ({ tell }, last) => count(tell, NUMBERS.indexOf(last.toLowerCase()) + 1 || 10)],
    [
      /^(?:note|remember)\b(.+)/is,
      ({ account, tell }, words) => {
        const now = new Date().toISOString();
        const body = written(account, words);
        account.notes.push({ id: newId(), title: '', body, pinned: false, created_at: now, updated_at: now });
        changed();
        tell('reply.done', { text: `Noted: ${body}` });
      },
    ],
    [
      /\bclear\b.*\bclipboard\b/i,
      ({ account, ask }) =>
        ask('Clear the shared clipboard', `${account.clipboard.length} texts go.`, () => {
          // Runs when the approval's closure is called, not when the question is put, so it also
          // takes texts that were added in between; the number in the question may be out of date
          // by then.
          account.clipboard = [];
          changed();
          return 'The clipboard is cleared.';
        }),
    ],
    [/\btime\b/i, ({ localTime, tell }) => tell('reply.done', { text: `It is ${localTime.slice(11, 16)}.` })],
    [/./s, ({ text, tell }) => tell('reply.done', { text: `I heard “${text}”.\n\n${MANNERS}` })],
  ];

  // Says one number more at each step and repeats those before it: "count to three" sends the
  // partials "One" and "One, two", then the final "One, two, three." after two pauses. The timer
  // is unreferenced so that a running count does not keep the process alive.
  function count(tell: Request['tell'], last: number, from = 1) {
    const said = NUMBERS.slice(0, from).join(', ').replace('one', 'One');
    if (from === last) return tell('reply.done', { text: `${said}.` });
    tell('reply.partial', { text: said });
    setTimeout(() => count(tell, last, from + 1), COUNT_MS).unref();
  }

  function deskOf(account: Account): Desk {
    let desk = desks.get(account.id);
    if (!desk) {
      const agent = (name: string, callName: string): Agent => {
        // The id follows from name and account, so it stays the same after a restart, while the
        // thread is new whenever a desk is made.
        return { id: `${name.toLowerCase()}-${account.id}`, name, callName, thread: newId() };
      };
      desk = {
        murvo: agent('Murvo', ''),
        computer: agent('Computer', 'Computer'),
        events: [],
        live: [],
        turns: new Map(),
        approvals: new Map(),
        polls: new Map(),
      };
      desks.set(account.id, desk);
    }
    return desk;
  }

  function tell(desk: Desk, agent: Agent, turn: string, type: string, data: Envelope['data']): void {
    const envelope = { type, connection_id: agent.id, thread_id: agent.thread, turn_id: turn, data };
    // A partial holds the whole text so far, so the newest replaces the one before it. It gets no
    // cursor, and a final event empties `live`.
    if (type === 'reply.partial') desk.live = [envelope];
    else {
      desk.live = [];
      // Clients keep their cursor over our restarts, so it must only ever grow.
      const cursor = Math.max(Date.now(), (desk.events.at(-1)?.cursor ?? 0) + 1);
      desk.events.push({ cursor, envelope });
    }
    // Polls are woken after the envelope is in place, or they would look and find nothing.
    for (const wake of desk.polls.values()) wake();
  }

  function answer(account: Account, agent: Agent, asked: string, { id: turn, localTime }: Asked) {
    const desk = deskOf(account);
    const text = asked.trim().replace(/^please\s+/i, '');
    const request: Request = {
      account,
      text,
      localTime,
      tell: (type, data) => tell(desk, agent, turn, type, data),
      ask(summary, detail, act) {
        const approval = newId();
        // The approval is stored before it is announced, so its id can be looked up as soon as a
        // device sees it.
        desk.approvals.set(approval, { agent, turn, act });
        const expires_at = new Date(Date.now() + 15 * 60_000).toISOString();
        request.tell('approval', { approval_id: approval, summary, detail, expires_at });
      },
    };
    // Order decides: "write what time it is" becomes a letter, because the writing rule stands
    // before the one for the time. The last pattern takes any character at all, so only an empty
    // text falls through to `turn.failed`.
    for (const [pattern, reply] of rules) {
      const found = pattern.exec(text);
      if (found) return reply(request, found[1]?.trim() ?? '');
    }
    request.tell('turn.failed', { error: 'no_speech' });
  }

  /** The verdict on a dictation that begins with an agent's name; none for any other. */
  function addressed(account: Account, raw: string, asked: Asked) {
    const { murvo, computer } = deskOf(account);
    const match: CallNameMatch | null = callNames.addressed(raw, new Map([[computer.id, computer.callName]]));
    if (!match) return undefined;
    const agent = match.key === MURVO ? murvo : computer;
    const { request, lone } = match;
    const verdict = { connection_id: agent.id, lone, request, client_turn_id: asked.id, language: 'en' };
    // Only the name was said, so there is no request to answer and no turn is begun.
    if (lone) return verdict;
    const turn_id = randomUUID();
    // The turn gets an id of its own; the client's id travels back in the verdict as
    // `client_turn_id`, which lets the device match the two.
    answer(account, agent, request, { ...asked, id: turn_id });
    return { ...verdict, turn_id, thread_id: agent.thread };
  }

  return { deskOf, tell, answer, addressed };
}
