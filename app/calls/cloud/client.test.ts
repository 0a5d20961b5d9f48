import type { ServerResponse } from 'node:http';
import { afterEach, expect, it } from 'vitest';
import { connectionPool, createApiRequest } from '../../service/api-request';
import { createSoundStream } from '../../service/sound-stream';
import { sendJson, startLoopback } from '../../service/testing';
import { createCloudClient } from './client';
import { floatFromWav, louder, wavFromFloat } from './wave';

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

async function serve(answer: (response: ServerResponse) => unknown) {
  const server = await startLoopback((_, response) => void answer(response));
  const pool = connectionPool();
  ends.push(() => pool.destroy(), server.close);
  const deviceIdentity = { current: () => 'device' };
  const apiRequest = createApiRequest({ logger: { warn() {} }, deviceIdentity, session: { keepRenewed() {} }, pool });
  const stream = createSoundStream({ pool, deviceIdentity });
  const client = createCloudClient({
    request: (method, path, options) => apiRequest(server.base, method, path, { ...options, token: 'token' }),
    stream: (path, wish) => stream(server.base, 'token', path, wish),
  });
  const sent = () => {
    const form = server.seen.at(-1)?.body.toString('latin1') ?? '';
    return Object.fromEntries(
      [...form.matchAll(/name="(\w+)"\r\n\r\n(.*?)\r\n--/gs)].map(([, name, value]) => [name, value]),
    );
  };
  return { client, sent, seen: server.seen };
}

const piece = Float32Array.of(0.5, -0.5);
const said = { tone: 'warm', audience: '' };
const words = { text: ' Hallo ', lang: 'de', translation: 'Hello', ms: 7 };
const levels = Array.from({ length: 6000 }, (_, index) => index - 3000);
const sound = Buffer.from(Int16Array.from(levels).buffer);
const line = (answer: object) => Buffer.from(`${JSON.stringify({ ...words, ...answer })}\n`);
const VOICED = { 'content-type': 'application/x-murvo-piece' };

/** In pieces of an odd length, each on its own way. */
async function trickle(response: ServerResponse, body: Buffer, size: number): Promise<void> {
  for (let at = 0; at < body.length; at += size) {
    response.write(body.subarray(at, at + size));
    await new Promise(setImmediate);
  }
}

async function hearVoiced(answer: (response: ServerResponse) => unknown) {
  const served = await serve(answer);
  const told: unknown[] = [];
  const blocks: number[][] = [];
  const heard = served.client.pieceVoiced(piece, 'de', 'en', ['1', '2', '3', '4'], said, {
    speed: 1.234,
    onPiece: ({ text, voiced }) => told.push([text, voiced]),
    onChunk(samples, rate, how) {
      if (blocks.length === 0) told.push([rate, how]);
      blocks.push([...samples].map((sample) => sample * 32_768));
    },
  });
  return { ...served, told, blocks, heard };
}

it('sends a piece with what was said before it, and reads the answer', async () => {
  const { client, sent, seen } = await serve((response) => sendJson(response, words));
  const heard = await client.piece(piece, '', 'en', []);
  expect(heard).toMatchObject({ text: 'Hallo', lang: 'de', translation: 'Hello', serverMs: 7 });
  expect(sent()).toEqual({ from: 'auto', to: 'en', context: '[]' });
  expect(seen[0]).toMatchObject({ url: '/v1/calls/cloud/piece', headers: { authorization: 'Bearer token' } });
});

it.each([7, 4411, 100_000])('gets words and voice in one answer that comes %i bytes at a time', async (size) => {
  const { told, blocks, heard, sent } = await hearVoiced(async (response) => {
    response.writeHead(200, VOICED);
    await trickle(response, Buffer.concat([line({ voice: true, rate: 16_000, speed: 1.2 }), sound]), size);
    response.end();
  });
  expect(await heard).toMatchObject({ text: 'Hallo', translation: 'Hello', voiced: true, why: '' });
  expect(told).toEqual([
    ['Hallo', true],
    [16_000, { stream: true, speed: 1.2 }],
  ]);
  expect(blocks.flat()).toEqual(levels);
  expect(blocks.length).toBeLessThan(8);
  const fields = { context: '["2","3","4"]', said: '1', tone: 'warm', audience: 'none', voice: '1', speed: '1.23' };
  expect(sent()).toEqual({ from: 'de', to: 'en', ...fields });
});

it.each<[why: string, type: object, body: Buffer]>([
  ['tells why there is none', VOICED, Buffer.concat([line({ voice: false, why: 'busy' }), sound])],
  ['voices no pieces', { 'content-type': 'application/json' }, line({ why: 'busy' })],
])('does without the voice of a service that %s', async (_, type, body) => {
  const { told, blocks, heard } = await hearVoiced((response) => response.writeHead(200, { ...type }).end(body));
  expect(await heard).toMatchObject({ text: 'Hallo', voiced: false, why: 'busy' });
  expect([told, blocks]).toEqual([[['Hallo', false]], []]);
});

it('keeps what was said before the connection broke, and fails when nothing was', async () => {
  const breakAfter = (body: Buffer) => async (response: ServerResponse) => {
    response.writeHead(200, VOICED).write(body);
    await new Promise((done) => setTimeout(done, 50));
    response.destroy();
  };
  const begun = await hearVoiced(breakAfter(Buffer.concat([line({ voice: true }), sound])));
  expect(await begun.heard).toMatchObject({ text: 'Hallo', voiced: true });
  expect(begun.blocks.flat()).toEqual(levels);
  const silent = await hearVoiced(breakAfter(line({ voice: true })));
  await expect(silent.heard).rejects.toThrow('network error');

  const { client } = await serve(breakAfter(sound));
  await expect(client.voice('Hello', 'en', { onChunk() {} })).rejects.toThrow('network error');
});

it('reads a voice that comes as it is made, and a whole one', async () => {
  const head = { 'x-murvo-rate': '16000', 'x-murvo-speed': '1.1' };
  const streaming = await serve((response) =>
    response.writeHead(200, { ...head, 'content-type': 'audio/L16' }).end(sound),
  );
  const voiced = await streaming.client.voice('Hello', '', { speed: 0, onChunk() {} });
  expect(voiced).toMatchObject({ sampleRate: 16_000, speed: 1.1 });
  expect(voiced.samples).toHaveLength(levels.length);
  expect(streaming.sent()).toEqual({ text: 'Hello', lang: 'en', stream: '1' });

  const chunks: unknown[] = [];
  const whole = await serve((response) =>
    response.writeHead(200, { ...head, 'content-type': 'audio/wav' }).end(wavFromFloat(piece, 8000)),
  );
  const onChunk = (samples: Float32Array, rate: number, how: unknown) => chunks.push([samples.length, rate, how]);
  expect(await whole.client.voice('Hello', 'en', { onChunk })).toMatchObject({ sampleRate: 8000, speed: 1.1 });
  expect(chunks).toEqual([[2, 8000, { speed: 1.1 }]]);
});

it('tells a refusal of the service from a page of somebody on the way', async () => {
  const { client } = await serve((response) => sendJson(response, { detail: 'busy' }, 503));
  await expect(client.voice('Hello', 'en', {})).rejects.toMatchObject({ status: 503, fromService: true });
  const hotel = await serve((response) => response.writeHead(200, { 'content-type': 'text/html' }).end('<html>'));
  await expect(hotel.client.voice('Hello', 'en', {})).rejects.toThrow('network error');
});

it('writes sound as it has to be read, and a quiet voice louder', () => {
  const wave = wavFromFloat(Float32Array.of(1.5, -1.5, 0.5, -0.5));
  expect([44, 46, 48, 50].map((at) => wave.readInt16LE(at))).toEqual([32_767, -32_768, 16_384, -16_384]);
  expect([wave.readUInt32LE(4), wave.readUInt32LE(24), wave.readUInt32LE(40)]).toEqual([44, 16_000, 8]);
  const peaks = [0.01, 0.1, 0.25, 0].map((peak) => louder(Float32Array.of(0, -peak))[1]);
  expect(peaks.map((peak) => Math.abs(Number(peak?.toFixed(3))))).toEqual([0.2, 0.5, 0.25, 0]);
});

it('reads the first of several channels, past chunks it does not know', () => {
  const wave = wavFromFloat(Float32Array.of(0.25, -0.25, 0.5, -0.5), 8000);
  wave.writeUInt16LE(2, 22);
  const odd = Buffer.concat([wave.subarray(0, 12), Buffer.from('LIST\x03\0\0\0abc\0', 'latin1'), wave.subarray(12)]);
  const { samples, sampleRate } = floatFromWav(odd);
  expect([sampleRate, ...samples].map((value) => Number(value.toFixed(3)))).toEqual([8000, 0.25, 0.5]);
  wave.writeUInt16LE(24, 34);
  expect(floatFromWav(wave)).toEqual({ samples: new Float32Array(), sampleRate: 8000 });
  expect(floatFromWav(Buffer.from('no sound'))).toEqual({ samples: new Float32Array(), sampleRate: 22_050 });
});
