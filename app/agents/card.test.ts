import { describe, expect, it } from 'vitest';
import type { AgentCard } from '../shared/agents';
import { follow, newCard, reduce } from './card';
import { eventsIn } from './events';

const fresh = newCard({
  id: 'c1',
  phase: 'thinking',
  connectionId: 'a1',
  agentName: 'Murvo',
  target: 'field',
  app: 'editor',
});
const asked: AgentCard = { ...fresh, turnId: 't1' };
const answered: AgentCard = { ...asked, phase: 'answered', text: 'Yes.', done: true };
const approval = { approvalId: 'p1', summary: 'Send it', detail: '', expiresAt: null };

function event(type: string, data: object = {}, turn_id = 't1') {
  const [read] = eventsIn([{ type, connection_id: 'a1', turn_id, data }]);
  if (!read) throw new Error('no event');
  return read;
}

describe('an event', () => {
  it.each<[string, AgentCard, ReturnType<typeof event>, Partial<AgentCard>]>([
    ['streams the answer', asked, event('reply.partial', { text: 'Ye' }), { phase: 'answering', text: 'Ye' }],
    ['clears the progress', { ...asked, progress: 'Reading' }, event('progress', { text: '' }), { progress: null }],
    ['finds the agent back', { ...asked, phase: 'waiting' }, event('delivered'), { phase: 'thinking' }],
    [
      'brings text for the field',
      asked,
      event('reply.done', { text: 'Written.', insert: 'Dear Ann' }),
      { phase: 'inserting', text: 'Written.', insert: 'Dear Ann', done: true },
    ],
    [
      'brings blanks for the field',
      asked,
      event('reply.done', { text: 'Yes.', insert: ' \n' }),
      { phase: 'answered', text: 'Yes.', insert: null, done: true },
    ],
    ['fails without a reason', asked, event('turn.failed'), { phase: 'failed', error: 'agent_error', done: true }],
    [
      'asks for an approval in another turn',
      answered,
      event('approval', { approval_id: 'p1', summary: 'Send it' }, 't2'),
      { phase: 'answered', approval },
    ],
    ['ends an approval', { ...asked, approval }, event('approval.expired', { approval_id: 'p1' }), { approval: null }],
  ])('%s', (_, card, told, changes) => {
    expect(reduce(card, told)).toEqual({ ...card, ...changes });
  });

  it.each<[string, AgentCard, ReturnType<typeof event>]>([
    ['of another turn', asked, event('reply.done', { text: 'No.' }, 't2')],
    ['for a request without a turn', fresh, event('reply.done', { text: 'No.' }, '')],
    ['after the end', answered, event('reply.partial', { text: 'Y' })],
    ['of an agent that was there', asked, event('delivered')],
    ['without an approval’s id', asked, event('approval', { summary: 'Send it' })],
    ['of another approval', { ...asked, approval }, event('approval.resolved', { approval_id: 'p2' })],
    ['that nobody knows', asked, event('user.typing')],
  ])('%s leaves the card', (_, card, told) => {
    expect(reduce(card, told)).toBe(card);
  });
});

describe('the end of a turn, told once more', () => {
  const letter = event('reply.done', { text: 'Written.', insert: 'Dear Ann' });
  it('types nothing again', () => {
    for (const phase of ['inserting', 'inserted'] as const) {
      const card: AgentCard = { ...asked, phase, insert: 'Dear Ann', done: true };
      expect(follow(card, letter)).toBe(card);
    }
  });
  it('keeps a text that comes after a failure for a press', () => {
    const failed: AgentCard = { ...asked, phase: 'failed', error: 'timeout', done: true };
    expect(follow(failed, letter)).toMatchObject({ phase: 'answered', canInsert: true, insert: 'Dear Ann' });
  });
  it('takes no answer away', () => {
    expect(follow(answered, event('turn.failed', { error: 'timeout' }))).toBe(answered);
  });
});
