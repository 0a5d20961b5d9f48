import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ApiError } from '../../service/answers';
import { startCalls } from '../session/testing';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

interface Asked {
  path: string;
  json: { lines: { at: number; text: string }[]; known?: string[]; question?: string; qa?: unknown[]; lang?: string };
}

/** A call that the service hears, and that is over after so many lines. */
function start(answers: Record<string, (asked: Asked['json']) => unknown> = {}) {
  const asked: Asked[] = [];
  let count = 0;
  const started = startCalls({
    settings: { callsCloud: true, callsFrom: 'de', callsTo: 'en' },
    async service(path, { json }) {
      const what = path.split('/').at(-1) ?? '';
      if (what === 'piece') {
        count += 1;
        return { text: `Satz ${'abcdefghij'[count - 1]}.`, lang: 'de', translation: `Line ${count}.` };
      }
      const body = json as Asked['json'];
      if (body) asked.push({ path: what, json: body });
      return answers[what]?.(body) ?? {};
    },
  });
  const { calls, say } = started;
  return {
    ...started,
    of: (what: string) => asked.flatMap(({ path, json }) => (path === what ? json : [])),
    async call(lines: number): Promise<string> {
      calls.callsStart();
      const id = calls.callsLogId() ?? '';
      for (let line = 0; line < lines; line += 1) await say(3, 2);
      return id;
    },
  };
}

const summary = {
  gist: 'A talk',
  points: [
    { text: 'one', at: 3 },
    { text: '' },
    { text: 'three' },
    { text: 'four' },
    { text: 'five' },
    { text: 'six' },
  ],
};

it('sums a call up some seconds after its end', async () => {
  const { call, calls, told, of } = start({ summary: () => summary });
  const id = await call(3);
  calls.callsStop();
  await vi.advanceTimersByTimeAsync(8900);
  expect(told('calls-summary')).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  const points = [{ text: 'one', at: 3 }, ...['three', 'four', 'five'].map((text) => ({ text, at: null }))];
  expect(told('calls-summary')).toMatchObject([{ id, summary: { gist: 'A talk', points, lang: 'en' } }]);
  expect(calls.callsLog().read(id)?.summary?.gist).toBe('A talk');
  expect(of('summary')[0]?.lines.map(({ text }) => text)).toEqual(['Satz a.', 'Satz b.', 'Satz c.']);
});

it.each([
  ['is too short', 2, {}],
  ['is private', 3, { privateByDefault: true }],
  ['is heard on this computer by then', 3, { callsCloud: false }],
])('sends no call that %s', async (_, lines, changes) => {
  const { call, calls, settings, of } = start();
  await call(lines);
  Object.assign(settings, changes);
  calls.callsStop();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(of('summary')).toEqual([]);
});

it('tells why there is no summary', async () => {
  const answers = [
    () => new Promise((done) => setTimeout(done, 100)),
    () => Promise.reject(new ApiError(402, 'no more')),
    () => Promise.reject(new ApiError(502, 'HTTP 502', null, false)),
    () => Promise.reject(new ApiError(403, 'HTTP 403', null, false)),
    () => Promise.reject(new Error('network error')),
  ];
  const { call, calls, world } = start({ summary: () => answers.shift()?.() });
  const id = await call(1);
  const first = calls.callsSummary(id);
  expect(await calls.callsSummary(id)).toEqual({ ok: false, error: 'busy' });
  await vi.advanceTimersByTimeAsync(100);
  expect(await first).toMatchObject({ ok: true, summary: { gist: '', points: [] } });
  const errors = [];
  for (let time = 0; time < 4; time += 1) errors.push(await calls.callsSummary(id));
  expect(errors.map((reply) => !reply.ok && reply.error)).toEqual(['failed', 'failed', 'offline', 'offline']);
  expect(await calls.callsSummary('another')).toEqual({ ok: false, error: 'gone' });
  world.service = null;
  expect(await calls.callsSummary(id)).toEqual({ ok: false, error: 'signin' });
});

it('answers questions about the call, and writes down what it is asked to', async () => {
  const { call, calls, of, logged } = start({
    ask: ({ question }) => ({ answer: 'Yes.', note: question === 'Note it' ? 'Bring tea' : '', at: [12.5, -1, 'x'] }),
    notes: () => Promise.reject(new ApiError(500, 'full')),
  });
  expect(await calls.callsAsk('', 'Before any call')).toMatchObject({ ok: true, id: '' });
  const id = await call(1);
  expect(await calls.callsAsk('', '  ')).toEqual({ ok: false, error: 'empty' });
  const first = await calls.callsAsk('', ` ${'?'.repeat(1500)}`);
  expect(first).toMatchObject({ ok: true, id, qa: { a: 'Yes.', at: [12.5], note: '' } });
  calls.callsStop();
  const second = await calls.callsAsk('', 'Note it');
  expect(second).toMatchObject({ ok: true, id, qa: { note: 'Bring tea', saved: false } });
  expect(logged).toContain('calls: the note was not saved (full)');
  expect(of('ask').map(({ question, lines, qa }) => [question?.length, lines.length, qa?.length])).toEqual([
    [15, 0, 0],
    [1000, 1, 0],
    [7, 1, 1],
  ]);
  expect(calls.callsLog().read(id)?.qa).toHaveLength(2);
});

it('stars what the service finds important while the call goes on', async () => {
  const { call, calls, say, told, of } = start({
    highlights: ({ lines }) => ({ points: lines.slice(-1).map(({ at }) => ({ text: `At ${at}`, at })) }),
  });
  await call(2);
  await vi.advanceTimersByTimeAsync(45_000);
  expect(of('highlights')).toEqual([]);
  await say(3, 2);
  await vi.advanceTimersByTimeAsync(45_000);
  expect(told('calls-mark')).toMatchObject([{ id: 3, ai: expect.stringMatching(/^At /), mark: ['ai'] }]);
  await say(3, 2);
  calls.callsStop();
  await vi.advanceTimersByTimeAsync(0);
  expect(of('highlights').map(({ lines, known }) => [lines.length, known?.length])).toEqual([
    [3, 0],
    [4, 1],
  ]);
  expect(told('calls-mark').map(({ id }) => id)).toEqual([3, 4]);
});

it('never marks the next call with what it finds late in the last one', async () => {
  const answers: ((answer: unknown) => void)[] = [];
  const { call, calls, told } = start({ highlights: () => new Promise((done) => answers.push(done)) });
  const old = await call(1);
  calls.callsStop();
  const next = await call(1);
  const at = calls.callsLog().read(old)?.lines[0]?.at;
  answers.shift()?.({ points: [{ text: 'Late', at }] });
  await vi.advanceTimersByTimeAsync(0);
  expect(calls.callsLog().read(old)?.lines).toMatchObject([{ ai: 'Late' }]);
  expect(calls.callsLog().read(next)?.lines[0]).not.toHaveProperty('ai');
  expect(told('calls-mark')).toEqual([]);
  // It still looks at all of its own lines.
  calls.callsStop();
  await vi.advanceTimersByTimeAsync(0);
  expect(answers).toHaveLength(1);
});
