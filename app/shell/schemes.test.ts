import { describe, expect, it, vi } from 'vitest';
import type { SchemeResponse } from './contract';
import type { Host, Told } from './host';
import { createSchemes } from './schemes';

/** A host whose page asks for one address and reads as fast as it can. */
function ask(headers: Record<string, string>, response: () => Promise<SchemeResponse>) {
  const listeners = new Map<string, (told: Told, bytes: Buffer) => void>();
  const sent: Record<string, unknown>[] = [];
  const received: Uint8Array[] = [];
  const tell = (kind: string, told: Told) => listeners.get(kind)?.(told, Buffer.alloc(0));
  const host: Pick<Host, 'on' | 'send'> = {
    on: (kind, listener) => listeners.set(kind, listener),
    send(request, bytes) {
      sent.push(request);
      if (request.do !== 'schemeData' || !bytes) return;
      received.push(bytes);
      setImmediate(tell, 'scheme-more', { request: 1 });
    },
  };
  const logger = { warn: vi.fn() };
  const schemes = createSchemes(host, logger);
  schemes.handle('murvo-att', response);
  tell('scheme', { request: 1, url: 'murvo-att://m/7', method: 'GET', headers });
  const ended = vi.waitFor(() => expect(sent.at(-1)?.do).toBe('schemeEnd'));
  return { sent, ended, logger, tell, text: () => Buffer.concat(received).toString() };
}

const answer = (status: number, headers: Record<string, string>, ...pieces: string[]): SchemeResponse => ({
  status,
  headers,
  body: (async function* () {
    for (const piece of pieces) yield Buffer.from(piece);
  })(),
});

describe('an answer to a page', () => {
  it('tells the whole length with a part', async () => {
    const headers = { 'Content-Type': 'video/mp4', 'Content-Range': 'bytes 2-5/9', 'Content-Length': '4' };
    const page = ask({ range: 'bytes=2-5' }, async () => answer(206, headers, 'cd', 'ef'));
    await page.ended;
    expect(page.sent[0]).toMatchObject({ status: 206, type: 'video/mp4', whole: 9 });
    expect(page.text()).toBe('cdef');
  });

  it('leaves out the head of a whole one when a later part was asked for', async () => {
    const page = ask({ range: 'bytes=4-' }, async () => answer(200, { 'content-length': '9' }, 'abc', 'def', 'ghi'));
    await page.ended;
    expect(page.text()).toBe('efghi');
  });

  it('fails when it breaks off', async () => {
    const page = ask({}, () => Promise.reject(new Error('cut')));
    await page.ended;
    expect(page.sent).toMatchObject([{ status: 502 }, { broken: true }]);
    expect(page.logger.warn).toHaveBeenCalledOnce();
  });

  it('stops when the page has gone', async () => {
    let read = 0;
    const endless = async function* () {
      for (;;) {
        read += 1;
        yield Buffer.alloc(10);
      }
    };
    const page = ask({}, async () => ({ status: 200, body: endless() }));
    await vi.waitFor(() => expect(read).toBeGreaterThan(2));
    page.tell('scheme-gone', { request: 1 });
    const then = read;
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(read).toBeLessThanOrEqual(then + 1);
  });
});
