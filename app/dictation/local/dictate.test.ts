import { mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Agents } from '../../agents';
import { noAgents } from '../../agents/testing';
import type { Ear, Recognition } from '../../models';
import { modelsOff } from '../../models/off-testing';
import { ApiError, NETWORK_ERROR } from '../../service/answers';
import type { RequestOptions } from '../../service/api-request';
import type { Settings } from '../../shared/settings';
import { type RigOptions, startDictation } from '../testing';

let userData: string;
beforeEach(() => {
  vi.useFakeTimers();
  userData = mkdtempSync(path.join(tmpdir(), 'murvo-here-'));
});
afterEach(() => vi.useRealTimers());

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const onDisk = () => readdirSync(path.join(userData, 'pending')).filter((name) => !name.endsWith('.json'));

type Answers = Record<string, unknown>;

/** `hears`: what the model says to the recording, or how it fails. */
function start(
  hears: unknown = 'so we go home',
  { answers = {}, ...options }: Partial<RigOptions> & { answers?: Answers } = {},
) {
  const asked: { path: string; json: unknown; token: unknown }[] = [];
  const ear = { hears, installed: true, last: null as Recognition | null, lang: '' };
  const status = modelsOff.ear().status();
  const rig = startDictation({
    userData,
    async apiRequest(_base, _method, address, { json, token }: RequestOptions = {}) {
      const [name = ''] = address.split('?');
      asked.push({ path: name, json, token });
      const answer = await answers[name];
      if (answer instanceof Error) throw answer;
      return answer ?? {};
    },
    ...options,
    ports: {
      ear: (): Ear => ({
        ...modelsOff.ear(),
        status: () => ({ ...status, models: { ...status.models, fast: { ...status, installed: ear.installed } } }),
        async recognize(samples, how) {
          ear.last = how;
          const heard = await ear.hears;
          if (heard instanceof Error) throw heard;
          return {
            text: String(heard),
            ...(ear.lang && { lang: ear.lang }),
            ms: 7,
            seconds: samples.length / 16_000,
            tier: 'fast',
          };
        },
      }),
      ...options.ports,
    },
  });
  rig.world.settings.listenOn = 'local';
  return { rig, ear, asked, paths: () => asked.map((request) => request.path) };
}

type Rig = ReturnType<typeof start>['rig'];

/** Somebody speaks into the page, which streams the samples. */
async function speak(rig: Rig, seconds = 2): Promise<number> {
  void rig.recording.beginRecording();
  await pass();
  const serial = rig.serial();
  rig.requests['rec-live'](null);
  rig.requests['local-start']({ serial, sourceLanguage: 'auto' });
  for (let at = 0; at < seconds * 10; at++) {
    rig.oneWays['local-chunk']({ serial, pcm: new Uint8Array(new Float32Array(1600).fill(0.2).buffer) });
  }
  await pass(1000);
  return serial;
}

interface Said {
  seconds?: number;
  /** The size of the page's own recording; none: it never comes. */
  bytes?: number;
  [choice: string]: unknown;
}

async function say(rig: Rig, { seconds, bytes, ...choices }: Said = {}) {
  const serial = await speak(rig, seconds);
  rig.recording.endRecording();
  const reply = Promise.resolve(rig.requests['dictate-local']({ localSerial: serial, audioLater: true, ...choices }));
  await pass();
  if (bytes !== undefined) rig.oneWays['local-audio']({ serial, audio: new Uint8Array(bytes) });
  await pass(4000);
  return reply;
}

const text = (final_text: string) => ({ id: 'id-1', final_text, raw_text: final_text, language: 'en' });

describe('a dictation heard on this computer', () => {
  it('is written and pasted here, and reported without its sound', async () => {
    const charge = { charged: 1, duplicates: 0, ids: ['id-7'] };
    const { rig, asked, paths } = start('well, so we go home', { answers: { '/v1/local/charge': charge } });
    expect(await say(rig)).toEqual({
      ok: true,
      result: expect.objectContaining({
        id: '',
        raw_text: 'well, so we go home',
        final_text: 'So we go home.',
        here: true,
      }),
    });
    expect(rig.pasted).toEqual(['So we go home.']);
    expect(rig.pill.map(({ state }) => state)).toEqual(['idle', 'recording', 'processing', 'done', 'idle']);
    expect(paths().sort()).toEqual(['/v1/local/charge', '/v1/local/words']);
    expect(asked[0]?.json).toMatchObject({ entries: [{ final_text: 'So we go home.', source_lang: null }] });
    expect(rig.shown.last).toMatchObject({ historyId: 'id-7', ear: 'local' });
    expect([rig.apps, rig.facts['id-7']?.ear]).toEqual([{ 'id-7': 'Editor' }, 'local']);
    expect(onDisk()).toEqual([]);
  });

  it.each<[string, Said, Partial<Settings>, string]>([
    ['word for word', {}, { verbatim: true }, 'So we go home'],
    ['in a language that means none', { outputLanguage: 'hy' }, { defaultOutputLanguage: 'de' }, 'So we go home.'],
    ['without a role in place of the usual one', { role: '' }, { defaultRole: 'boss' }, 'So we go home.'],
  ])('needs no service %s', async (_, choices, settings, written) => {
    const { rig, paths } = start();
    Object.assign(rig.world.settings, settings);
    await say(rig, choices);
    expect(rig.pasted).toEqual([written]);
    expect(paths()).not.toContain('/v1/rewrite');
  });

  it('is cleaned in the language that the model has heard', async () => {
    const { rig, ear } = start('I am, um, here');
    ear.lang = 'en';
    await say(rig);
    expect(rig.pasted).toEqual(['I am, here.']);
  });

  it.each<[Said, object]>([
    [{ outputLanguage: 'hye' }, { output_language: 'hye', tone: 'none' }],
    [
      { tone: 'warm', outputLanguage: 'same', private: true },
      { output_language: null, tone: 'warm', keep: false },
    ],
    [
      { role: 'boss' },
      { role: 'boss', source_language: 'auto', client_note: expect.stringMatching(/^desktop-ear \d+ms$/) },
    ],
  ])('is written by the service with %j', async (choices, request) => {
    const { rig, asked } = start('so we go home', { answers: { '/v1/rewrite': text('Gehen wir heim.') } });
    expect(await say(rig, choices)).toMatchObject({ ok: true, result: { id: 'id-1' } });
    expect(asked[0]).toMatchObject({
      path: '/v1/rewrite',
      json: { text: 'so we go home', family: 'auto', ...request },
    });
    expect(rig.pasted).toEqual(['Gehen wir heim.']);
    expect(asked.map(({ path }) => path)).not.toContain('/v1/local/charge');
  });

  it.each([
    ['without a connection', new Error(NETWORK_ERROR)],
    ['while the service is in trouble', new ApiError(503, 'Busy.')],
    ["behind a proxy's page", new ApiError(403, 'HTTP 403', null, false)],
  ])('is written with the own words alone %s', async (_, failure) => {
    const { rig } = start('so we go home', { answers: { '/v1/rewrite': failure } });
    expect(await say(rig, { tone: 'warm' })).toMatchObject({ ok: true, result: { offline: true } });
    expect(rig.pasted).toEqual(['So we go home']);
    expect(rig.pill).toContainEqual({ state: 'notice', notice: 'dictationDegraded' });
  });

  it('goes on through an outage', async () => {
    const { rig, paths } = start();
    Object.assign(rig.world, { state: 'unreachable', reachable: false });
    rig.world.settings.defaultTone = 'warm';
    await say(rig);
    expect(rig.pasted).toEqual(['So we go home']);
    expect(paths()).toEqual([]);
  });

  it.each([
    [1.1, 3000, false],
    [1.2, 1500, false],
    [1.2, 3000, true],
  ])(
    'without a word in %d s, and with a recording of %d bytes: heard by the service %s',
    async (seconds, bytes, isHeard) => {
      const { rig } = start('', { answers: { '/v1/dictate': text('There was one.') } });
      expect(await say(rig, { seconds, bytes })).toMatchObject({
        ok: true,
        result: { final_text: isHeard ? 'There was one.' : '' },
      });
      expect(rig.pasted).toEqual(isHeard ? ['There was one.'] : []);
      expect(onDisk()).toEqual([]);
    },
  );
});

describe('speech that this computer cannot hear', () => {
  const broken = new Error('the model process stopped');

  it('is heard by the service, and the person reads so', async () => {
    const { rig } = start(broken, { answers: { '/v1/dictate': text('Heard after all.') } });
    expect(await say(rig, { bytes: 3000 })).toMatchObject({ ok: true });
    expect(rig.pill).toContainEqual({ state: 'processing', busy: 'hudHeardOnline' });
    expect(rig.pasted).toEqual(['Heard after all.']);
    expect(onDisk()).toEqual([]);
  });

  it('is kept when the page has no recording, and heard as soon as that works', async () => {
    const { rig, ear, paths } = start(broken);
    expect(await say(rig)).toEqual({ ok: false, status: 0, message: 'hudKeptUnheard', kept: true });
    expect(rig.hud()).toEqual({ state: 'error', error: 'hudKeptUnheard', kept: true });
    ear.installed = false;
    await rig.resendKept('the health poll');
    expect(onDisk()).toHaveLength(1);
    ear.installed = true;
    for (let poll = 0; poll < 3; poll++) await rig.resendKept('the health poll');
    expect(rig.lines.filter((line) => line.startsWith('local ear failed'))).toHaveLength(2);
    ear.hears = 'there it is';
    await rig.resendKept('Retry on the pill', true);
    expect(rig.pasted).toEqual(['There it is.']);
    expect(onDisk()).toEqual([]);
    expect(paths()).not.toContain('/v1/dictate');
  });
});

describe('speech is not lost', () => {
  /** What the next run, with a model that works, puts into the journal. */
  async function nextRun(given: object = {}) {
    const { rig, asked } = start('what was said', { given });
    await rig.resendKept('the health poll');
    expect(rig.pasted).toEqual([]);
    expect(rig.pushes()).toContain('recovered');
    return asked.find((request) => request.path === '/v1/local/charge')?.json;
  }
  const journal = { entries: [expect.objectContaining({ final_text: 'What was said.' })] };

  it('by a quit while they speak', async () => {
    const { rig, ear } = start();
    const serial = await speak(rig);
    rig.leave();
    await rig.requests['dictate-local']({ localSerial: serial, audioLater: true });
    rig.pageDied();
    expect([ear.last, rig.pasted]).toEqual([null, []]);
    expect(await nextRun()).toEqual(journal);
  });

  it('by a quit or a crash while it is being heard', async () => {
    const { rig } = start(new Promise(() => {}));
    const serial = await speak(rig);
    rig.recording.endRecording();
    void rig.requests['dictate-local']({ localSerial: serial, audioLater: true });
    await pass();
    expect(await nextRun()).toEqual(journal);
  });

  it('by a page that dies', async () => {
    const { rig, ear } = start('what was said');
    await speak(rig);
    rig.pageDied();
    ear.hears = 'what was said';
    await rig.resendKept('the health poll');
    expect(rig.pushes()).toContain('recovered');
    expect(onDisk()).toEqual([]);
  });

  it('by a session that has run out, and is for its own account only', async () => {
    const { rig, asked } = start('so we go home', { answers: { '/v1/rewrite': new ApiError(401, 'Sign in again.') } });
    expect(await say(rig, { tone: 'warm' })).toMatchObject({ ok: false, status: 401 });
    expect(rig.world.state).toBe('auth');
    Object.assign(rig.world, { token: 'token-2', email: 'bob@example.org', state: 'main' });
    await rig.resendKept('the health poll');
    expect(asked).toHaveLength(1);
    rig.world.email = 'ada@example.org';
    rig.world.settings.listenOn = 'local';
    await rig.resendKept('the health poll');
    expect(asked.at(-1)).toMatchObject({ token: 'token-2' });
  });
});

it('expects the words of the dictionary, and the call name while there are agents', async () => {
  const terms = ['Ada', 'MURVO', ...Array.from({ length: 70 }, (_, at) => `t${at}`)];
  const { rig, ear } = start('hello', { answers: { '/v1/local/words': { terms } } });
  await rig.reportLocal();
  await say(rig, { sourceLanguage: 'en' });
  expect(ear.last).toMatchObject({ tier: 'fast', language: 'auto' });
  expect(ear.last?.prompt.split(', ')).toEqual(terms.slice(0, 60));
});

it('gives a request to the agent that it names, and pastes and counts nothing', async () => {
  const desk = {
    localAddressed: vi.fn(),
    listenText: vi.fn(),
    claimListen: vi.fn(() => null as unknown),
    recordingStarted() {},
  };
  const agents = {
    ...noAgents,
    client: { ...noAgents.client, snapshot: () => ({ enabled: true, callNames: true, murvoAgentId: 'own' }) },
    desk,
    addressed: (said: string) => (said.startsWith('Murvo') ? { key: 'murvo', request: 'Call Ada', lone: false } : null),
  } as unknown as Agents;
  const { rig, paths } = start('Murvo, call Ada', { ports: { agents } });
  expect(await say(rig)).toMatchObject({
    result: { final_text: '', addressed: { connection_id: 'own', lone: false } },
  });
  expect(desk.localAddressed).toHaveBeenCalledWith(expect.objectContaining({ request: 'Call Ada' }), {
    target: 'field',
    language: 'auto',
    app: 'editor',
  });
  expect(await say(rig, { voice: true, keepInApp: true })).toMatchObject({
    result: { final_text: 'Murvo, call Ada.' },
  });

  desk.claimListen.mockReturnValueOnce({ connectionId: 'a2' });
  expect(await say(rig)).toMatchObject({ result: { addressed: { connection_id: 'a2' } } });
  expect(desk.listenText).toHaveBeenCalledWith({ connectionId: 'a2' }, 'Murvo, call Ada', { language: 'auto' });
  expect(rig.pasted).toEqual([]);
  expect(paths().filter((name) => name === '/v1/local/charge')).toHaveLength(1);
});
