import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AgentClient, AgentDesk, Agents } from '../agents';
import { noAgents } from '../agents/testing';
import { steadyNow } from '../core/steady-clock';
import { createAgentHandoff } from './agent-handoff';
import { startDictation } from './testing';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

function agentsOn() {
  const told: string[] = [];
  const desk = {
    ...noAgents.desk,
    claimListen: vi.fn<AgentDesk['claimListen']>(() => null),
    listenAudio: vi.fn<AgentDesk['listenAudio']>(),
    dictationFields: (id: string) => ({ agent_call: '1', client_turn_id: id }),
    cloudAddressed: vi.fn<AgentDesk['cloudAddressed']>(),
    reset: () => void told.push('reset'),
  };
  const client: AgentClient = {
    snapshot: () => ({ enabled: true, callNames: false }),
    start: (account) => void told.push(`start ${account}`),
    stop: (options) => void told.push(options?.forget ? 'forget' : 'stop'),
    nudge() {},
  };
  return { agents: { ...noAgents, client, desk }, desk, told };
}

function handoff(agents: Agents = agentsOn().agents) {
  const world = { recording: false, pill: 'idle' as const, pastedAt: 0, app: 'editor', window: 0 };
  const made = createAgentHandoff({
    logger: { warn() {} },
    agents,
    platform: { focusedWindowClass: async () => world.app, focusedWindow: () => world.window },
    session: { owner: () => 'ada' },
    recordingActive: () => world.recording,
    ownsPill: () => true,
    hudLastState: () => world.pill,
    autoPasteBusy: () => 0,
    pastedAt: () => world.pastedAt,
  });
  return { ...made, world };
}

describe('where a dictation was made', () => {
  it('is noted at the key-up, once, and for a quarter of a minute', async () => {
    const { noteDictatedApp, claimDictatedApp, world } = handoff();
    noteDictatedApp();
    world.app = 'browser';
    expect(await claimDictatedApp()).toBe('editor');
    expect(await claimDictatedApp()).toBe('browser');
    world.app = 'editor';
    noteDictatedApp();
    world.app = 'terminal';
    await pass(15_000);
    expect(await claimDictatedApp()).toBe('terminal');
    world.window = 7;
    expect(await claimDictatedApp()).toBe('terminal 7');
  });

  it('is nobody’s business without agents', () => {
    const { claimDictatedApp, agentEligible } = handoff(noAgents);
    expect(claimDictatedApp()).toBeNull();
    expect(agentEligible({})).toBe(false);
  });
});

it('an agent’s text waits for the person’s own recording and its paste', async () => {
  const { whenQuietForAgentInsert, world } = handoff();
  world.recording = true;
  const quiet = vi.fn();
  void whenQuietForAgentInsert().then(quiet);
  await pass(5000);
  world.recording = false;
  world.pastedAt = steadyNow();
  await pass(1399);
  expect(quiet).not.toHaveBeenCalled();
  await pass(300);
  expect(quiet).toHaveBeenCalled();
});

it('the agents come and go with the account', () => {
  const { agents, told } = agentsOn();
  const { agentsFollowState, agentsSignedOut } = handoff(agents);
  agentsFollowState('main');
  agentsFollowState('unreachable');
  agentsSignedOut();
  agentsFollowState('auth');
  expect(told).toEqual(['start ada', 'reset', 'forget', 'stop']);
});

describe('a dictation', () => {
  const dictate = async (answer: object, options: object = {}) => {
    const { agents, desk } = agentsOn();
    const sent: object[] = [];
    const rig = startDictation({
      apiRequest: async (_base, _method, _path, { form } = {}) => {
        sent.push(Object.fromEntries(form ?? []));
        return answer;
      },
      ports: { agents },
    });
    return { rig, desk, sent, dictate: () => rig.requests.dictate({ audio: new Uint8Array(3000), ...options }) };
  };
  const addressed = { connection_id: 'helper', request: 'what time is it' };

  it('that the service finds addressed to an agent is not written', async () => {
    const { rig, desk, sent, dictate: run } = await dictate({ addressed });
    expect(await run()).toMatchObject({ ok: true, result: { addressed } });
    expect(sent[0]).toMatchObject({ agent_call: '1' });
    expect(desk.cloudAddressed.mock.calls[0]).toMatchObject([addressed, { target: 'field', app: 'editor' }]);
    expect(rig.pasted).toEqual([]);
  });

  it('for the voice panel is never offered to one', async () => {
    const { sent, desk, dictate: run } = await dictate({ final_text: 'Murvo', addressed }, { voice: true });
    await run();
    expect(sent[0]).not.toHaveProperty('agent_call');
    expect(desk.cloudAddressed).not.toHaveBeenCalled();
  });

  it('that an agent listens for goes to it as sound', async () => {
    const { sent, desk, dictate: run } = await dictate({});
    const listening = { connectionId: 'helper', target: 'field' as const, app: 'editor' };
    desk.claimListen.mockReturnValue(listening);
    expect(await run()).toMatchObject({ ok: true, result: { final_text: '', addressed: { connection_id: 'helper' } } });
    expect(desk.listenAudio).toHaveBeenCalledWith(listening, new Uint8Array(3000), { sourceLanguage: 'auto' });
    expect(sent).toEqual([]);
  });
});
