import { randomUUID } from 'node:crypto';
import type { Service } from '../context';
import { formBody, formFile, formText, jsonBody, optionalText, queryNumber, Refusal, textField } from '../input';
import { mannerOf } from '../journal';
import { asMp3, speak } from '../speaking';
import { type Account, newId } from '../state';
import { punctuate, write } from '../writing';
import { mayWork } from './dictation';

interface Envelope {
  type: string;
  connection_id: string;
  thread_id: string;
  turn_id?: string;
  data: Record<string, unknown>;
}

interface Turn {
  turn_id: string;
  thread_id: string;
  transcript: string;
  language: string;
}

interface Desk {
  id: string;
  thread: string;
  events: { cursor: number; envelope: Envelope }[];
  turns: Map<string, Promise<Turn>>;
  approvals: Map<string, { turn: string; act(): string }>;
  /** One poll a device: a second one ends the first. */
  polls: Map<string, () => void>;
}

export interface Asked {
  id: string;
  localTime: string;
}

/** Spellings of the product's name that a recogniser may write. */
const spellings = (sounds: string[][]) =>
  sounds.reduce<string[]>((begun, sound) => begun.flatMap((start) => sound.map((end) => start + end)), ['']);
const CALL_NAMES = {
  murvo: [
    ...spellings([['m', 'mm'], ['u'], ['r', 'rr'], ['v', 'vv'], ['o']]),
    ...spellings([['м', 'мм', 'мь'], ['у'], ['р', 'рр'], ['в', 'вв'], ['о']]),
    ...spellings([['մ', 'մմ'], ['ու'], ['ր', 'րր', 'ռ', 'ռռ'], ['վ', 'վվ'], ['ո', 'օ']]),
  ],
  skip: ['hello', 'hey', 'hi', 'ok', 'okay', 'please', 'so', 'well', 'ок', 'привет'],
  max_skip: 2,
};

const HELP =
  'I am the agent of the small Murvo service and follow a few fixed rules: ask me for the time, to write something, to note something, or to clear the clipboard.';

export type Agents = ReturnType<typeof createAgents>;

export function createAgents({ changed }: Pick<Service, 'changed'>) {
  const desks = new Map<string, Desk>();

  function deskOf(account: Account): Desk {
    let desk = desks.get(account.id);
    if (!desk) {
      const id = `murvo-${account.id}`;
      desk = { id, thread: newId(), events: [], turns: new Map(), approvals: new Map(), polls: new Map() };
      desks.set(account.id, desk);
    }
    return desk;
  }

  function tell(desk: Desk, type: string, turn: string, data: Envelope['data']) {
    // Clients keep their cursor over our restarts, so it must only ever grow.
    const cursor = Math.max(Date.now(), (desk.events.at(-1)?.cursor ?? 0) + 1);
    const envelope = { type, connection_id: desk.id, thread_id: desk.thread, turn_id: turn, data };
    desk.events.push({ cursor, envelope });
    for (const wake of desk.polls.values()) wake();
  }

  function answer(account: Account, request: string, { id: turn, localTime }: Asked) {
    const desk = deskOf(account);
    const [, verb = '', rest = ''] = /^(\w+)\s*(.*)$/s.exec(request) ?? [];
    const text = write(punctuate([rest]), mannerOf(account, { tone: 'none', english: true }));
    if (!request) return tell(desk, 'turn.failed', turn, { error: 'no_speech' });
    if (/^(write|type)$/i.test(verb) && text) return tell(desk, 'reply.done', turn, { text: 'Written.', insert: text });
    if (/^(note|remember)$/i.test(verb) && text) {
      const now = new Date().toISOString();
      account.notes.push({ id: newId(), title: '', body: text, pinned: false, created_at: now, updated_at: now });
      changed();
      return tell(desk, 'reply.done', turn, { text: `Noted: ${text}` });
    }
    if (/\bclear\b.*\bclipboard\b/i.test(request)) return askToClear(account, desk, turn);
    const clock = localTime.slice(11, 16);
    if (/\btime\b/i.test(request) && clock) return tell(desk, 'reply.done', turn, { text: `It is ${clock}.` });
    return tell(desk, 'reply.done', turn, { text: HELP });
  }

  function askToClear(account: Account, desk: Desk, turn: string) {
    const approval = newId();
    const act = () => {
      account.clipboard = [];
      changed();
      return 'The clipboard is cleared.';
    };
    desk.approvals.set(approval, { turn, act });
    const expires_at = new Date(Date.now() + 15 * 60_000).toISOString();
    const detail = `${account.clipboard.length} texts go.`;
    tell(desk, 'approval', turn, { approval_id: approval, summary: 'Clear the shared clipboard', detail, expires_at });
  }

  /** The verdict on a dictation that begins with the agent's name; none for any other. */
  function addressed(account: Account, raw: string, asked: Asked) {
    const words = raw.toLowerCase().split(/\s+/);
    const at = words.findIndex((word) => !CALL_NAMES.skip.includes(word));
    if (at < 0 || at > CALL_NAMES.max_skip || !CALL_NAMES.murvo.includes(words[at] ?? '')) return undefined;
    const desk = deskOf(account);
    const request = raw
      .split(/\s+/)
      .slice(at + 1)
      .join(' ');
    const verdict = { connection_id: desk.id, lone: !request, request, client_turn_id: asked.id, language: 'en' };
    if (!request) return verdict;
    const turn_id = randomUUID();
    answer(account, request, { ...asked, id: turn_id });
    return { ...verdict, turn_id, thread_id: desk.thread };
  }

  return { deskOf, tell, answer, addressed };
}

export function agentsRoutes({ app, ear }: Service, agents: Agents) {
  const shown = ({ id, thread }: Desk) => ({
    id,
    name: 'Murvo',
    kind: 'builtin',
    primary: true,
    online: true,
    call_name: '',
    answers_as_murvo: true,
    thread_id: thread,
  });

  app.get('/v1/agents', (c) => {
    const desk = agents.deskOf(c.get('account'));
    return c.json({ agents: [shown(desk)], enabled: true, call_names: CALL_NAMES, murvo_agent_id: desk.id });
  });

  app.post('/v1/agents/builtin', (c) => c.json({ agent: shown(agents.deskOf(c.get('account'))) }));

  app.get('/v1/agents/events', async (c) => {
    const desk = agents.deskOf(c.get('account'));
    const after = queryNumber(c.req.query('after'), 0, 0, Number.MAX_SAFE_INTEGER);
    const wait = queryNumber(c.req.query('wait'), 0, 0, 25);
    desk.events = desk.events.filter(({ cursor }) => cursor > after);
    const device = c.req.header('x-murvo-device') ?? '';
    desk.polls.get(device)?.();
    if (desk.events.length === 0 && wait > 0) {
      await new Promise<void>((resolve) => {
        const end = () => {
          clearTimeout(timer);
          if (desk.polls.get(device) === end) desk.polls.delete(device);
          resolve();
        };
        const timer = setTimeout(end, wait * 1000);
        desk.polls.set(device, end);
        c.env.outgoing.once('close', end);
      });
    }
    const cursor = desk.events.at(-1)?.cursor ?? after;
    return c.json({ events: desk.events.map(({ envelope }) => envelope), live: [], cursor });
  });

  app.post('/v1/agents/voice', async (c) => {
    const fields = jsonBody(c);
    const text = textField(fields, 'text', 600);
    const { voice } = c.get('account');
    const clip = await asMp3(await speak(text, { language: optionalText(fields, 'language'), voice }));
    return c.body(new Uint8Array(clip), 200, { 'content-type': 'audio/mpeg' });
  });

  app.post('/v1/agents/approvals/:id', (c) => {
    const desk = agents.deskOf(c.get('account'));
    const id = c.req.param('id');
    const decision = textField(jsonBody(c), 'decision');
    const approval = desk.approvals.get(id);
    if (!approval) throw new Refusal(404, { error: 'approval_gone', message: 'This question has been answered.' });
    desk.approvals.delete(id);
    agents.tell(desk, 'approval.resolved', approval.turn, { approval_id: id });
    const text = decision === 'approve' ? approval.act() : 'Nothing was changed.';
    agents.tell(desk, 'reply.done', approval.turn, { text });
    return c.json({ ok: true });
  });

  app.post('/v1/agents/:id/turns', async (c) => {
    mayWork(c);
    const account = c.get('account');
    const desk = agents.deskOf(account);
    if (c.req.param('id') !== desk.id) throw new Refusal(404, { error: 'agent_gone', message: 'This agent is gone.' });
    const form = formBody(c);
    const client = formText(form, 'client_turn_id') || randomUUID();
    const begin = async (): Promise<Turn> => {
      let transcript = formText(form, 'text') ?? '';
      if (form.has('audio')) {
        const hearing = ear.open();
        hearing.write((await formFile(form, 'audio')).bytes);
        transcript = (await hearing.end()).lines.join(' ');
      }
      const turn_id = randomUUID();
      agents.answer(account, transcript, { id: turn_id, localTime: formText(form, 'local_time') ?? '' });
      return { turn_id, thread_id: desk.thread, transcript, language: 'en' };
    };
    // The same turn sent again is the same turn.
    const turn = desk.turns.get(client) ?? begin();
    desk.turns.set(client, turn);
    turn.catch(() => desk.turns.delete(client));
    return c.json(await turn);
  });
}
