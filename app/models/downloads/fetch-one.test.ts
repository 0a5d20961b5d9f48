/*
 * Runs `fetchOne` against a real HTTP server on this computer and real files in a temporary
 * folder; only the pauses between tries are replaced. Each test gives `fetchFrom` a list of
 * answers, then looks at the file, the ranges asked for, the pauses and the log lines. These
 * records are shared variables that `beforeEach` resets, so the tests must run one after another.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fetchOne, sizeOf } from './fetch-one';

const pauses: number[] = [];
// Vitest lifts this call above the imports, so `pauses` may be touched only inside the inner
// function, which runs later.
vi.mock('node:timers/promises', () => ({
  setTimeout: async (ms: number, _: unknown, { signal }: { signal: AbortSignal }) => {
    pauses.push(ms);
    signal.throwIfAborted();
  },
}));

/**
 * The bytes count from 0 to 250 over and over, so a piece put in the wrong place shows: a shift of
 * 1000 bytes is 247 steps off.
 */
const content = Buffer.from(Array.from({ length: 300_000 }, (_, index) => index % 251));
const file = { name: 'model.bin', bytes: content.length, sha256: createHash('sha256').update(content).digest('hex') };

let folder: string;
let server: Server;
let ranges: (string | undefined)[];
let lines: string[];
let part: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'fetch-'));
  part = path.join(folder, 'model.bin.part');
  [ranges, lines] = [[], []];
  pauses.length = 0;
});
// An answer may still be open after a failed test, so connections are cut before the server
// closes.
afterEach(() => {
  vi.useRealTimers();
  server?.closeAllConnections();
  server?.close();
});

/**
 * "bytes=100000-" gives 100000; without a header it is 0, the whole file.
 */
const startOf = (range = '') => Number(/bytes=(\d+)-/.exec(range)?.[1] ?? 0);

/** One answer after another; the last one for all that follow. */
async function fetchFrom(answers: RequestListener[], signal = new AbortController().signal, wanted = file) {
  server = createServer((request, response) => {
    ranges.push(request.headers.range);
    // The range was pushed just before, so the count starts at 1: with two answers, the fifth
    // request gets index min(5, 2) - 1 = 1, the last.
    answers[Math.min(ranges.length, answers.length) - 1]?.(request, response);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const { port } = server.address() as AddressInfo;
  const sizes: number[] = [];
  await fetchOne(wanted, {
    address: `http://127.0.0.1:${port}/model.bin`,
    folder,
    signal,
    progress: (done) => sizes.push(done),
    log: (line) => lines.push(line),
  });
  return sizes;
}

const whole: RequestListener = ({ headers }, response) => {
  const start = startOf(headers.range);
  const told = { 'content-range': `bytes ${start}-${content.length - 1}/${content.length}` };
  response.writeHead(start > 0 ? 206 : 200, start > 0 ? told : {}).end(content.subarray(start));
};
/** Up to there, and then the connection breaks: what is still on its way is lost with it. */
const upTo =
  (end: number): RequestListener =>
  async ({ headers }, response) => {
    const start = startOf(headers.range);
    response.writeHead(start > 0 ? 206 : 200, { 'content-length': content.length - start });
    response.write(content.subarray(start, end));
    // Breaks off only when the bytes are in the part file; otherwise the next range would depend
    // on timing. It also ends when the client has gone.
    while (sizeOf(part) < end && !response.destroyed) await new Promise(setImmediate);
    response.destroy();
  };
const refusal: RequestListener = (_, response) => response.writeHead(503).end();
/** The sign-in page of a hotel. */
const page: RequestListener = (_, response) =>
  response.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Hi</h1>');
/**
 * The headers go out at once, so `fetch` succeeds and the wait for the body is what stalls.
 */
const silence: RequestListener = (_, response) =>
  response.writeHead(200, { 'content-length': content.length }).flushHeaders();

const fetched = () => readFileSync(path.join(folder, 'model.bin')).equals(content);

it('goes on from where the connection broke', async () => {
  const sizes = await fetchFrom([upTo(100_000), refusal, upTo(200_000), whole]);
  expect(fetched()).toBe(true);
  expect(ranges).toEqual([undefined, 'bytes=100000-', 'bytes=100000-', 'bytes=200000-']);
  // Failures add up even when bytes came in between, so the third pause is 3000 and not 1000
  // again.
  expect(pauses).toEqual([1000, 2000, 3000]);
  // 100,000 bytes are 0.1 MB, which rounds to 0.
  expect(lines[1]).toBe('model.bin paused at 0 MB (HTTP 503 for model.bin); going on from there');
  expect(sizes.at(-1)).toBe(content.length);
  expect(existsSync(part)).toBe(false);
});

// A 200 answer starts the file over, although a range was asked for. A piece that ends early but
// brought bytes counts as progress, so the next request starts at 2000. A wrong range or a page is
// refused before the part file is opened, so the next request still starts at 1000.
it.each<[string, RequestListener[], (string | undefined)[]]>([
  ['that sends the whole again', [(_, response) => response.writeHead(200).end(content)], ['bytes=1000-']],
  [
    'that ends too early without a word',
    [(_, response) => response.writeHead(206).end(content.subarray(1000, 2000)), whole],
    ['bytes=1000-', 'bytes=2000-'],
  ],
  [
    'that sends another piece',
    [(_, response) => response.writeHead(206, { 'content-range': 'bytes 5-9/10' }).end('12345'), whole],
    ['bytes=1000-', 'bytes=1000-'],
  ],
  ['with a page of its own before it', [page, whole], ['bytes=1000-', 'bytes=1000-']],
])('keeps what came yesterday, from a server %s', async (_, answers, asked) => {
  writeFileSync(part, content.subarray(0, 1000));
  await fetchFrom(answers);
  expect(fetched()).toBe(true);
  expect(ranges).toEqual(asked);
});

// A part of full length skips the loop and goes straight to the digest; one of 600,000 bytes is
// removed first, which leaves one request for the whole.
it.each<[string, Buffer, number]>([
  ['checks a file that had come whole, without a request', content, 0],
  ['begins anew behind a piece that is too long', Buffer.concat([content, content]), 1],
])('%s', async (_, there, requests) => {
  writeFileSync(part, there);
  await fetchFrom([whole]);
  expect([fetched(), ranges.length]).toEqual([true, requests]);
});

it.each<[string, RequestListener, string]>([
  ['an error', refusal, 'HTTP 503 for model.bin (6 tries)'],
  ['a page', page, 'the server stopped sending (6 tries)'],
  ['a short text', (_, response) => response.writeHead(200).end('short'), 'the server stopped sending (6 tries)'],
])('gives up after six times of %s', async (_, answer, error) => {
  await expect(fetchFrom([answer])).rejects.toThrow(error);
  // Five pauses for six failures: the sixth throws before it would pause.
  expect(pauses).toEqual([1000, 2000, 3000, 4000, 5000]);
});

it('throws away what is not the file', async () => {
  // Bytes 5 to 8 become zero while the length stays right, so only the digest can tell.
  const other = Buffer.from(content).fill(0, 5, 9);
  await expect(fetchFrom([(_, response) => response.end(other)])).rejects.toThrow('checksum mismatch for model.bin');
  expect([existsSync(part), existsSync(path.join(folder, 'model.bin'))]).toEqual([false, false]);
});

it('tries again when nothing comes, and ends at once when it is cancelled', async () => {
  // Just these two are faked: the stall timer obeys the test, while `setImmediate` and the network
  // go on for real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const cancel = new AbortController();
  const fetching = fetchFrom([upTo(1000), silence], cancel.signal);
  // Keeps the rejection from counting as unhandled before the test awaits it below.
  fetching.catch(() => {});
  const until = async (count: number) => {
    while (ranges.length < count) {
      await vi.advanceTimersByTimeAsync(20);
      await new Promise(setImmediate);
    }
  };
  await until(2);
  // As long as `STALL_MS`: the silent second request is given up and a third follows.
  await vi.advanceTimersByTimeAsync(20_000);
  await until(3);
  expect(lines.at(-1)).toBe('model.bin paused at 0 MB (no data for 20 s); going on from there');
  cancel.abort();
  await expect(fetching).rejects.toThrow('cancelled');
  // Cancelling keeps the part, so a later fetch can go on from it.
  expect(existsSync(part)).toBe(true);
});
