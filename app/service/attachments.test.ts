/*
 * Runs the attachment handler against a real HTTP server on the loopback address, with session,
 * device identity, settings and logger given as stubs. `schemeFor` starts the server, builds a
 * handler on its own connection pool and returns `ask` along with the arrays that collect
 * requests, warnings and renewed tokens. The tests ask for a `murvo-att` address and compare the
 * answer with what the server saw. The last test needs no server: it checks the table of file
 * types.
 */
import { afterEach, describe, expect, it } from 'vitest';
import type { SchemeRequest, SchemeResponse } from '../shell/contract';
import { connectionPool } from './api-request';
import { ATTACHMENT_IMAGE_EXT, ATTACHMENT_VIDEO_EXT, attachmentMime, createAttachments } from './attachments';
import { startLoopback } from './testing';

const closers: (() => unknown)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as it is read, so a server or pool of one test is not closed
  // again after the next.
  for (const close of closers.splice(0)) await close();
});

/**
 * A `token` of null stands for a signed-out session. The `keepRenewed` stub notes a pair only when
 * a renewed token came.
 */
async function schemeFor(answer: Parameters<typeof startLoopback>[0], token: string | null = 'token-1') {
  const service = await startLoopback(answer);
  const pool = connectionPool();
  closers.push(service.close, () => pool.destroy());
  const warnings: string[] = [];
  const renewals: unknown[] = [];
  const { handle } = createAttachments({
    logger: { warn: (line) => warnings.push(String(line)) },
    pool,
    session: { token: () => token, keepRenewed: (renewed, sent) => renewed && renewals.push([renewed, sent]) },
    deviceIdentity: { current: () => 'device-1' },
    settings: () => ({ apiBaseUrl: service.base }),
  });
  const ask = (url: string, headers = {}, signal = new AbortController().signal) =>
    handle({ url, method: 'GET', headers, signal } satisfies SchemeRequest);
  return { service, ask, warnings, renewals };
}

/**
 * A null body reads as an empty string.
 */
async function bytesOf({ body }: SchemeResponse) {
  const parts: Uint8Array[] = [];
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) parts.push(part);
  return Buffer.concat(parts).toString();
}

describe('the attachment scheme', () => {
  it('passes a part of a clip on as the service gave it, but for the renewed token', async () => {
    const { service, ask, renewals } = await schemeFor((_, response) =>
      response
        .writeHead(206, { 'content-range': 'bytes 1-2/9', 'content-type': 'video/mp4', 'X-Murvo-Session': 'token-2' })
        .end('bc'),
    );
    // The handler decodes `m%2F1` to `m/1` and encodes it again, so the slash stays inside one
    // path segment.
    const answer = await ask('murvo-att://m/m%2F1', { range: 'bytes=1-2' });
    expect(answer).toMatchObject({
      status: 206,
      headers: { 'content-range': 'bytes 1-2/9', 'content-type': 'video/mp4' },
    });
    // The server wrote the header name in mixed case; undici gives names in lower case, which is
    // what lets the handler take it out by its key.
    expect(JSON.stringify(answer.headers)).not.toContain('token-2');
    expect(await bytesOf(answer)).toBe('bc');
    expect(renewals).toEqual([['token-2', 'token-1']]);
    expect(service.seen).toMatchObject([
      {
        url: '/v1/support/attachments/m%2F1',
        headers: { authorization: 'Bearer token-1', 'x-murvo-device': 'device-1', range: 'bytes=1-2' },
      },
    ]);
    expect(service.seen[0]?.headers).not.toHaveProperty('x-murvo-platform');
  });

  // The URL parser resolves `%2E%2E` as a parent step, which leaves an empty path and a 404.
  // `..%2F%2e%2e` is one segment to the parser, so it goes on to the service as `..%2F..`, and the
  // 403 is the service's own.
  it.each([
    ['murvo-att://m/', 'token-1', 404],
    ['murvo-att://m/1', null, 404],
    ['murvo-att://m/%2E%2E', 'token-1', 404],
    ['murvo-att://m/..%2F%2e%2e', 'token-1', 403],
  ])('%s with token %s answers %i', async (url, token, status) => {
    const { service, ask } = await schemeFor((_, response) => response.writeHead(403).end(), token);
    expect((await ask(url)).status).toBe(status);
    expect(service.seen.map((seen) => seen.url)).toEqual(status === 403 ? ['/v1/support/attachments/..%2F..'] : []);
  });

  it('answers 502 without a service, and says so', async () => {
    const { service, ask, warnings } = await schemeFor(() => {});
    await service.close();
    expect(await ask('murvo-att://m/1')).toEqual({ status: 502, body: null });
    // The dot in the pattern matches no line break, so the error code must stand in the first line
    // of the logged stack.
    expect(warnings).toEqual([expect.stringMatching(/^attachment fetch failed: Error: .*ECONNREFUSED/)]);
  });

  it('drops the request when the page has lost interest', async () => {
    const page = new AbortController();
    // The abort comes once the request has reached the server, which then never answers.
    const { ask, warnings } = await schemeFor(() => page.abort());
    expect((await ask('murvo-att://m/1', {}, page.signal)).status).toBe(502);
    expect(warnings).toEqual([]);
  });
});

// The last dot counts, in either letter case. `.png` has its dot at 0 and `a.` has nothing after
// it, so neither has a type.
it('knows the types that the service takes', () => {
  expect(['a.HEIC', 'b.c.MOV', 'notes.txt', '.png', 'a.', undefined].map(attachmentMime)).toEqual([
    'image/heic',
    'video/quicktime',
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
  expect([...ATTACHMENT_IMAGE_EXT, '|', ...ATTACHMENT_VIDEO_EXT].join(' ')).toBe(
    'jpg jpeg png gif webp heic heif | mp4 mov webm',
  );
});
