import { createHash } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiError, NETWORK_ERROR, TIMED_OUT } from '../service/answers';
import type { RequestOptions } from '../service/api-request';
import { createKept } from './kept';
import { LiveFallback, LiveTake } from './live';
import { createLiveTakes } from './live-takes';
import { PendingStore } from './pending';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const noNetwork = () => new Error(NETWORK_ERROR);
const bytes = (text: string) => Buffer.from(text);
const words = { final_text: 'Hello' };

type Answers = Partial<Record<'start' | 'piece' | 'finish', (count: number) => unknown>>;

/** A service that answers as told; a failure that it gives is thrown. */
function serve({ start = () => ({ id: 'take' }), piece = () => null, finish = () => words }: Answers = {}) {
  const asked: string[] = [];
  const forms: Record<string, unknown>[] = [];
  let pieces = 0;
  const request = async (method: string, path: string, { form, raw }: RequestOptions = {}) => {
    asked.push(`${method} ${path.replace('/v1/live', '')}${raw ? ` ${Buffer.from(raw)}` : ''}`.trim());
    const answer = await (path === '/v1/live'
      ? start(1)
      : raw
        ? piece(pieces++)
        : method === 'DELETE'
          ? null
          : finish(1));
    if (form) {
      const fields = [...form].map(async ([name, value]) => [
        name,
        typeof value === 'string' ? value : await value.text(),
      ]);
      forms.push(Object.fromEntries(await Promise.all(fields)));
    }
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const lines: string[] = [];
  const take = new LiveTake({ request, log: { info: (line) => void lines.push(String(line)) } });
  return { take, asked, forms, lines };
}

describe('a live take', () => {
  it('goes out piece by piece, and its end says what the whole has to be', async () => {
    const { take, asked, forms } = serve();
    take.push(bytes('one'));
    take.push(bytes(''));
    await pass();
    take.up();
    take.push(bytes('two'));
    take.push(bytes('three'));
    await pass();
    expect(await take.finish(bytes('onetwothree'), { tone: 'warm' }, 1000)).toBe(words);
    expect(asked).toEqual([
      'POST',
      'POST /take/audio?seq=0 one',
      'POST /take/audio?seq=1&up=1 two',
      'POST /take/audio?seq=2 three',
      'POST /take/finish',
    ]);
    const sha256 = createHash('sha256').update('onetwothree').digest('hex');
    expect(forms.at(-1)).toEqual({ tone: 'warm', size: '11', sha256 });
  });

  it.each([
    ['arrived after all', null],
    ['refused after the end', new ApiError(409, 'finished')],
  ])('waits two seconds for a piece that hangs; then it goes along with the end: %s', async (_name, late) => {
    let arrive = (_answer: unknown) => {};
    const { take, forms, lines } = serve({
      piece: (count) =>
        count === 0
          ? null
          : new Promise((resolve) => {
              arrive = resolve;
            }),
      finish: () => {
        arrive(late);
        return words;
      },
    });
    for (const piece of ['one', 'two', 'three']) take.push(bytes(piece));
    await pass();
    const finished = take.finish(bytes('onetwothree, four'), {}, 1000);
    await pass(1999);
    expect(forms).toHaveLength(1);
    await pass(1);
    expect(await finished).toBe(words);
    expect(forms.at(-1)).toMatchObject({ tail: 'twothree, four', tail_seq: '1' });
    expect(take.pieces()).toBe(1);
    expect(lines).toEqual(['live take: a piece still on its way after 2000 ms; it goes with /finish']);
  });

  it('does not wait for the pause before a lost piece would go out again', async () => {
    const { take, forms } = serve({ piece: noNetwork });
    take.push(bytes('one'));
    await pass(400);
    const finished = take.finish(bytes('one'), {}, 1000);
    await pass();
    expect(await finished).toBe(words);
    expect(forms.at(-1)).toMatchObject({ tail: 'one', tail_seq: '0' });
  });

  it.each<[string, Answers, string, number]>([
    ['start: HTTP 500', { start: () => new ApiError(500, '') }, 'one', 1],
    ['start: no take id', { start: () => ({}) }, 'one', 1],
    ['start: no answer yet', { start: () => new Promise(() => {}) }, 'one', 1],
    ['piece 0: HTTP 409', { piece: () => new ApiError(409, '') }, 'one', 2],
    ['piece 0: request timed out', { piece: () => new Error(TIMED_OUT) }, 'one', 5],
    ['the server is at piece 5, not 1', { piece: () => ({ next: 5 }) }, 'one', 2],
    ['the recording is shorter than what was sent', {}, 'on', 2],
    ['finish: HTTP 409', { finish: () => new ApiError(409, '') }, 'one', 3],
    ['finish: network error', { finish: noNetwork }, 'one', 3],
  ])('gives way to the whole recording: %s', async (reason, answers, whole, requests) => {
    const { take, asked } = serve(answers);
    take.push(bytes('one'));
    await pass(3000);
    const finished = expect(take.finish(bytes(whole), {}, 1000)).rejects.toThrow(new LiveFallback(reason));
    await pass(2000);
    await finished;
    expect(asked).toHaveLength(requests);
  });

  it.each([new ApiError(500, 'broken'), new ApiError(401, 'who?'), new Error(TIMED_OUT)])(
    'leaves the service’s own refusal as it is: %s',
    async (failure) => {
      const { take } = serve({ finish: () => failure });
      await expect(take.finish(bytes('one'), {}, 1000)).rejects.toBe(failure);
    },
  );

  it('thrown away, is deleted as soon as it has a name', async () => {
    const { take, asked } = serve({
      start: () => new Promise((resolve) => setTimeout(() => resolve({ id: 'a/b' }), 500)),
    });
    take.push(bytes('one'));
    take.cancel();
    await pass(400);
    expect(asked).toEqual(['POST']);
    await pass(100);
    expect(asked).toEqual(['POST', 'DELETE /a%2Fb']);
  });
});

describe('the takes of the page', () => {
  const open = (answer: () => unknown = () => ({ id: 'take' })) => {
    const session = { now: 'token-1', email: 'ada@example.org' };
    const asked: string[] = [];
    const takes = createLiveTakes({
      logger: { info() {} },
      apiRequest: async (_base, method, _path, { token } = {}) => {
        asked.push(`${method} ${token}`);
        const got = await answer();
        if (got instanceof Error) throw got;
        return got;
      },
      session: { token: () => session.now, owner: () => session.email },
      accountCanAct: () => true,
      settings: () => ({ apiBaseUrl: 'http://service', liveDictation: true, sourceLanguage: 'auto' }),
      kept: createKept(new PendingStore(''), () => session.email),
    });
    return { takes, session, asked };
  };

  it('are three at most, each finished once and by its own account', async () => {
    const { takes, session, asked } = open();
    for (const serial of [1, 2, 3, 4]) takes.requests['live-start']({ serial });
    await pass();
    expect(asked.filter((one) => one.startsWith('DELETE'))).toHaveLength(1);
    session.now = 'token-2';
    expect([1, 2, 2].map((serial) => takes.claimLiveTake(serial) !== null)).toEqual([false, true, false]);
    Object.assign(session, { now: 'token-3', email: 'bob@example.org' });
    expect(takes.claimLiveTake(3)).toBeNull();
    await pass();
    expect(asked.at(-1)).toBe('DELETE token-1');
  });

  it('are not begun for ten minutes with a service that knows none', async () => {
    const { takes } = open(() => new ApiError(404, 'Not Found'));
    expect(takes.requests['live-start']({ serial: 1 })).toEqual({ ok: true });
    await pass(599_000);
    expect(takes.requests['live-start']({ serial: 2 })).toMatchObject({ ok: false });
    await pass(1000);
    expect(takes.requests['live-start']({ serial: 3 })).toEqual({ ok: true });
    await pass(600_000);
  });
});
