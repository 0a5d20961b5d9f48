import { createServer } from 'node:net';
import { Agent, type Dispatcher } from 'undici';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { ApiError, messageFromBody } from './answers';
import { connectionPool, createApiRequest, followNetwork, joinUrl } from './api-request';
import { formOf } from './dictation-form';
import { sendJson, startLoopback } from './testing';

const closers: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  vi.useRealTimers();
  for (const close of closers.splice(0)) await close();
});

async function serviceThat(answer: Parameters<typeof startLoopback>[0]) {
  const service = await startLoopback(answer);
  closers.push(service.close);
  return service;
}

function client(device?: string, pool: Dispatcher = connectionPool()) {
  closers.push(() => pool.destroy());
  const warnings: unknown[] = [];
  const renewals: unknown[] = [];
  const apiRequest = createApiRequest({
    logger: { warn: (line) => warnings.push(line) },
    deviceIdentity: { current: () => device },
    session: { keepRenewed: (renewed, sent) => renewed && renewals.push([renewed, sent]) },
    pool,
  });
  return { apiRequest, warnings, renewals };
}

const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => expect.fail('succeeded'),
    (failure: unknown) => failure,
  );

describe('apiRequest', () => {
  it('names the device and the account, and sends the first body that is given', async () => {
    const service = await serviceThat((_, response) => sendJson(response, { fine: true }));
    const { apiRequest } = client('device-1');
    const form = formOf({
      audio: { bytes: Buffer.from('sound'), name: 'clip.webm', mime: 'audio/webm' },
      tone: 'none',
    });

    expect(await apiRequest(`${service.base}//`, 'POST', '/a', { token: 't1', json: { n: 1 }, form })).toEqual({
      fine: true,
    });
    await apiRequest(service.base, 'POST', '/b', { form });
    await apiRequest(service.base, 'POST', '/c', { raw: Buffer.from([1, 2]) });

    const [json, multipart, raw] = service.seen;
    expect(json).toMatchObject({
      url: '/a',
      headers: {
        authorization: 'Bearer t1',
        'x-murvo-device': 'device-1',
        'x-murvo-platform': 'desktop',
        'content-type': 'application/json',
      },
    });
    expect(json?.body.toString()).toBe('{"n":1}');
    expect(multipart?.headers).not.toHaveProperty('authorization');
    expect(multipart?.headers['content-type']).toMatch(/^multipart\/form-data; boundary=/);
    expect(multipart?.body.toString()).toMatch(
      /name="audio"; filename="clip.webm"\r\nContent-Type: audio\/webm\r\n\r\nsound\r\n[\s\S]*name="tone"\r\n\r\nnone\r\n/,
    );
    expect(raw?.headers['content-type']).toBe('application/octet-stream');
    expect([...(raw?.body ?? [])]).toEqual([1, 2]);
  });

  it.each([
    ['empty', 204, '', null],
    ['no JSON', 200, 'ok', { detail: 'ok' }],
    ['a page in an error', 502, '<h1>Bad</h1>', new ApiError(502, 'HTTP 502', { detail: '<h1>Bad</h1>' }, false)],
    ['an empty error', 502, '', new ApiError(502, 'HTTP 502', null, false)],
  ])('reads an answer that is %s', async (_, status, text, expected) => {
    const service = await serviceThat((_, response) => response.writeHead(status).end(text));
    const answer = client().apiRequest(service.base, 'GET', '/');
    if (expected instanceof ApiError) expect(await failureOf(answer)).toEqual(expected);
    else expect(await answer).toEqual(expected);
  });

  it.each([200, 401])('takes a page with status %i for a lost connection, not for an answer', async (status) => {
    const service = await serviceThat((_, response) => response.writeHead(status).end('\n<html>Sign in to the Wi-Fi'));
    const failure = await failureOf(client().apiRequest(service.base, 'PUT', '/'));
    expect(failure).toMatchObject({ message: 'network error' });
    expect(failure).not.toHaveProperty('status');
  });

  it('opens a new connection in another network', async () => {
    const ports: unknown[] = [];
    const service = await serviceThat((_, response, { socket }) => {
      ports.push(socket.remotePort);
      sendJson(response, {});
    });
    let address = '192.0.2.1';
    const { apiRequest } = client(
      '',
      followNetwork(connectionPool, () => address),
    );
    const ask = () => apiRequest(service.base, 'GET', '/');
    await ask();
    await ask();
    address = '198.51.100.1';
    await ask();
    expect(new Set(ports.slice(0, 2)).size).toBe(1);
    expect(new Set(ports).size).toBe(2);
  });

  it('takes a renewed session from a success only', async () => {
    const service = await serviceThat(({ url }, response) =>
      sendJson(response, {}, url === '/good' ? 200 : 401, { 'X-Murvo-Session': 'new' }),
    );
    const { apiRequest, renewals } = client();
    await failureOf(apiRequest(service.base, 'GET', '/bad', { token: 'old' }));
    await apiRequest(service.base, 'GET', '/good', { token: 'old' });
    expect(renewals).toEqual([['new', 'old']]);
  });

  it('cuts a body that stalls after the headers', async () => {
    const service = await serviceThat((_, response) => response.writeHead(200, { 'content-length': 9 }).write('{'));
    const failure = await failureOf(client().apiRequest(service.base, 'GET', '/', { timeoutMs: 60 }));
    expect(failure).toMatchObject({ message: 'request timed out' });
    expect(failure).not.toHaveProperty('status');
  });

  it("carries the system's own code when the connection fails", async () => {
    const listener = createServer().listen(0, '127.0.0.1');
    await new Promise((ready) => listener.once('listening', ready));
    const address = listener.address();
    const port = typeof address === 'object' ? address?.port : 0;
    await new Promise((closed) => listener.close(closed));

    const { apiRequest } = client();
    expect(await failureOf(apiRequest(`http://127.0.0.1:${port}`, 'GET', '/'))).toMatchObject({
      message: 'network error',
      cause: { code: 'ECONNREFUSED' },
    });
  });

  it('gives up a request whose abort is not honoured, as a lost connection', async () => {
    vi.useFakeTimers();
    const deaf = new Agent();
    deaf.dispatch = () => true;
    const { apiRequest, warnings } = client();
    const request = failureOf(
      apiRequest('http://127.0.0.1:9', 'POST', '/v1/dictate?secret=1', {
        timeoutMs: 1000,
        dispatcher: deaf as Dispatcher,
      }),
    );
    await vi.advanceTimersByTimeAsync(5999);
    expect(warnings).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect(await request).toMatchObject({ message: 'network error', cause: { code: 'STUCK' } });
    expect(warnings).toEqual(['request POST /v1/dictate stuck: no answer and no abort 5000 ms past the timeout']);
  });
});

it.each([
  [
    { detail: [{ loc: ['body', 'email'], msg: 'is wrong' }, { loc: ['body', 'name'] }, 5] },
    'email: is wrong; name: invalid value; invalid value',
  ],
  [{ detail: [{ loc: ['body', 0], msg: 'bad' }] }, 'bad'],
  [{ detail: { error: 'merge_required', message: 'Whose?' } }, 'Whose?'],
  [{ detail: [] }, 'fallback'],
  [{ detail: { error: 'x' } }, 'fallback'],
  [null, 'fallback'],
])('explains %j', (body, message) => expect(messageFromBody(body, 'fallback')).toBe(message));

it('joins addresses with one slash', () => {
  expect(joinUrl('http://a/b//', '/v1')).toBe('http://a/b/v1');
});
