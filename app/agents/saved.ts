import { readFileSync, rmSync } from 'node:fs';
import { reasonOf } from '../core/errors';
import { replaceFileSync } from '../core/files';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import { textOf } from './events';

/** As the service reads it. */
export interface ThreadLine {
  role: 'user' | 'agent';
  text: string;
}

export interface Thread {
  threadId: string | null;
  history: readonly ThreadLine[];
}

/** A request whose answer is still to come. */
export interface OpenRequest {
  clientTurnId: string;
  connectionId: string;
  agentName: string;
  request: string;
  turnId: string;
  threadId: string;
  language: string;
}

interface Saved {
  account: string;
  cursor: number;
  threads: ReadonlyMap<string, Thread>;
  open: OpenRequest | null;
}

export type SavedAgents = ReturnType<typeof openSavedAgents>;

const HISTORY_MAX = 20;
const HISTORY_TEXT_MAX = 8000;
const NOTHING: Saved = { account: '', cursor: 0, threads: new Map(), open: null };
const NO_THREAD: Thread = { threadId: null, history: [] };

/**
 * What outlives the program: how far the account's events were taken in, and what was last said to each agent, which the
 * service does not keep for this computer. One account's cursor must never go out for another: it deletes events.
 */
export function openSavedAgents(file: string, logger: Pick<Logger, 'warn'>) {
  let { account, cursor, threads, open } = NOTHING;
  let isRead = false;
  let written = '';

  function save(): void {
    const text = JSON.stringify({ account, cursor, threads: Object.fromEntries(threads), open });
    if (text === written) return;
    try {
      replaceFileSync(file, text, 0o600);
      written = text;
    } catch (failure) {
      logger.warn(`agents: state not saved: ${reasonOf(failure)}`);
    }
  }

  function empty(): void {
    ({ account, cursor, threads, open } = NOTHING);
  }

  const thread = (agent: string): Thread => threads.get(agent) ?? NO_THREAD;
  const put = (agent: string, next: Thread): void => {
    threads = new Map(threads).set(agent, next);
  };

  return {
    cursor: () => cursor,
    thread,
    save,

    /** False: it was another account's, or nobody's, and holds nothing now. */
    openFor(next: string): boolean {
      if (!isRead) ({ account, cursor, threads, open } = read(file));
      isRead = true;
      if (account === next) return true;
      empty();
      account = next;
      save();
      return false;
    },
    forget(): void {
      empty();
      isRead = true;
      written = '';
      rmSync(file, { force: true });
    },

    /** The one that this run has open, or until then the last run had. */
    openRequest: () => open,
    setOpenRequest(next: OpenRequest | null): void {
      if (open?.turnId === next?.turnId) return;
      open = next;
      save();
    },

    /** An older place is an answer that came late. */
    moveCursor(next: unknown): void {
      if (Number.isSafeInteger(next)) cursor = Math.max(cursor, Number(next));
    },

    /** The agent's thread is this one now. In another one nothing has been said yet. */
    follow(agent: string, threadId: string): void {
      const { threadId: known, history } = thread(agent);
      if (known !== threadId) put(agent, { threadId, history: known === null ? history : [] });
    },
    reset(agent: string, threadId: string | null): void {
      put(agent, { threadId, history: [] });
    },
    drop(agent: string): void {
      threads = new Map([...threads].filter(([id]) => id !== agent));
    },
    keepOnly(agents: readonly string[]): void {
      threads = new Map([...threads].filter(([agent]) => agents.includes(agent)));
    },

    /** Without a thread's id: in whichever the agent has. `answers` lines have been said to it already. */
    add(agent: string | null, threadId: string | null, role: ThreadLine['role'], said: string, answers = 0): void {
      const text = said.trim().slice(0, HISTORY_TEXT_MAX);
      if (!agent || !text) return;
      const { threadId: known, history } = thread(agent);
      if (threadId && known && threadId !== known) return;
      const lines = history.toSpliced(Math.max(0, history.length - answers), 0, { role, text });
      put(agent, { threadId: known ?? threadId, history: lines.slice(-HISTORY_MAX) });
    },
  };
}

function read(file: string): Saved {
  let stored: unknown;
  try {
    stored = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    stored = null;
  }
  const { account, cursor, threads, open } = isRecord(stored) ? stored : {};
  const known = Object.entries(isRecord(threads) ? threads : {});
  return {
    account: textOf(account),
    cursor: Number.isSafeInteger(cursor) ? Math.max(0, Number(cursor)) : 0,
    threads: new Map(known.map(([agent, thread]) => [agent, readThread(thread)])),
    open: isRecord(open) && open.turnId ? readRequest(open) : null,
  };
}

function readThread(stored: unknown): Thread {
  const { threadId, history } = isRecord(stored) ? stored : {};
  const lines = (Array.isArray(history) ? history : []).filter(isRecord);
  return {
    threadId: textOf(threadId) || null,
    history: lines.map(({ role, text }) => ({ role: role === 'agent' ? 'agent' : 'user', text: textOf(text) })),
  };
}

const readRequest = (stored: Record<string, unknown>): OpenRequest => ({
  clientTurnId: textOf(stored.clientTurnId),
  connectionId: textOf(stored.connectionId),
  agentName: textOf(stored.agentName),
  request: textOf(stored.request),
  turnId: textOf(stored.turnId),
  threadId: textOf(stored.threadId),
  language: textOf(stored.language),
});
