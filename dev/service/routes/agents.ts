/*
 * Offers an account's two agents over HTTP, with turns, approvals, spoken text and a long poll for
 * events. The state they share is the account's desk, which holds queued events, live items,
 * waiting polls, open approvals and known turns. A turn's response carries the transcript, not the
 * agent's reply. Events stay queued until a later poll confirms them with its cursor.
 */
import { randomUUID } from 'node:crypto';
import { type Agent, type Agents, CALL_NAMES, type Turn } from '../agents';
import type { Service } from '../context';
import { formBody, formFile, formText, jsonBody, optionalText, queryNumber, Refusal, textField } from '../input';
import { asMp3, speak } from '../speaking';
import { mayWork } from './dictation';

export function agentsRoutes({ app, ear }: Service, agents: Agents) {
  const shown = ({ id, name, callName, thread }: Agent) => ({
    id,
    name,
    kind: 'builtin',
    primary: !callName,
    online: true,
    call_name: callName,
    answers_as_murvo: !callName,
    thread_id: thread,
  });

  app.get('/v1/agents', (c) => {
    const { murvo, computer } = agents.deskOf(c.get('account'));
    const list = [murvo, computer].map(shown);
    return c.json({ agents: list, enabled: true, call_names: CALL_NAMES, murvo_agent_id: murvo.id });
  });

  app.post('/v1/agents/builtin', (c) => c.json({ agent: shown(agents.deskOf(c.get('account')).murvo) }));

  app.get('/v1/agents/events', async (c) => {
    const desk = agents.deskOf(c.get('account'));
    const after = queryNumber(c.req.query('after'), 0, 0, Number.MAX_SAFE_INTEGER);
    const wait = queryNumber(c.req.query('wait'), 0, 0, 25);
    // `after` confirms what the client has: with 7, events 6 and 7 go and 8 stays. Unconfirmed
    // events are therefore sent again.
    desk.events = desk.events.filter(({ cursor }) => cursor > after);
    const device = c.req.header('x-murvo-device') ?? '';
    // A new poll ends the one that the same device still has waiting.
    desk.polls.get(device)?.();
    if (desk.events.length + desk.live.length === 0 && wait > 0) {
      await new Promise<void>((resolve) => {
        const end = () => {
          clearTimeout(timer);
          // An older poll may end again when its connection closes, and must not remove the entry
          // of its successor.
          if (desk.polls.get(device) === end) desk.polls.delete(device);
          resolve();
        };
        // The wait ends by this timer, by a call through `polls`, or when the connection closes.
        // Later calls of `end` do no harm, as a promise settles once.
        const timer = setTimeout(end, wait * 1000);
        desk.polls.set(device, end);
        c.env.outgoing.once('close', end);
      });
    }
    // Read after the wait, since events may have come meanwhile. With none, the client keeps its
    // place.
    const cursor = desk.events.at(-1)?.cursor ?? after;
    // Live items are taken out as they are sent, so unlike events they are not repeated.
    return c.json({ events: desk.events.map(({ envelope }) => envelope), live: desk.live.splice(0), cursor });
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
    // Removed before `act` runs, so a second answer to the same question gets 404 and cannot act
    // twice.
    desk.approvals.delete(id);
    const tell = (type: string, data: object) => agents.tell(desk, approval.agent, approval.turn, type, { ...data });
    tell('approval.resolved', { approval_id: id });
    // Any decision other than 'approve' declines. The text that `act` returns becomes the reply.
    tell('reply.done', { text: decision === 'approve' ? approval.act() : 'Nothing was changed.' });
    return c.json({ ok: true });
  });

  app.post('/v1/agents/:id/turns', async (c) => {
    mayWork(c);
    const account = c.get('account');
    const desk = agents.deskOf(account);
    const agent = [desk.murvo, desk.computer].find(({ id }) => id === c.req.param('id'));
    if (!agent) throw new Refusal(404, { error: 'agent_gone', message: 'This agent is gone.' });
    const form = formBody(c);
    // A turn without a client id gets a random one, so a repeat of it cannot be recognised.
    const client = formText(form, 'client_turn_id') || randomUUID();
    const begin = async (): Promise<Turn> => {
      let transcript = formText(form, 'text') ?? '';
      if (form.has('audio')) {
        const hearing = ear.open();
        hearing.write((await formFile(form, 'audio')).bytes);
        // A recording takes precedence over a text sent along with it.
        transcript = (await hearing.end()).lines.join(' ');
      }
      const turn_id = randomUUID();
      agents.answer(account, agent, transcript, { id: turn_id, localTime: formText(form, 'local_time') ?? '' });
      return { turn_id, thread_id: agent.thread, transcript, language: 'en' };
    };
    // The same turn sent again is the same turn.
    const turn = desk.turns.get(client) ?? begin();
    // The promise is stored, not its result, so a repeat that arrives during the hearing waits for
    // the same turn. Nothing is awaited between lookup and storing, so two requests cannot both
    // begin it.
    desk.turns.set(client, turn);
    // A failed turn is forgotten so that the client can try again; the failure still reaches this
    // request below.
    turn.catch(() => desk.turns.delete(client));
    return c.json(await turn);
  });
}
