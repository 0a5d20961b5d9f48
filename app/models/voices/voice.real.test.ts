/*
 * Takes a voice through its whole life: download from a local server, checksum, unpacking, the
 * size record, and speech in a real model process. start() serves one archive and builds a voice
 * whose catalogue points at that server, with the digest and size of the very bytes served unless
 * a test overrides them. A test can replace the server's answer to break off or stall a download.
 * What start() opens is put on a shared list that is worked off after the test, and the folder is
 * then read back to see what was left behind.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, truncateSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { meloModel, voiceModel } from '../../../dev/models/onnx';
import { packVoice } from '../../../dev/models/voices';
import { createModelHost } from '../hosts/model-host';
import { buildModelHost, writeFiles } from '../testing';
import { langOf, readVoiceCatalogue, type VoiceEntry } from './catalogue';
import { createVoice } from './voice';

const script = buildModelHost();
const ended: (() => void)[] = [];
afterEach(() => {
  vi.unstubAllEnvs();
  // splice empties the list as it hands it over, so a later test does not end the hosts and
  // servers of an earlier one again.
  for (const end of ended.splice(0)) end();
});

/**
 * The name has to be what archiveOf() makes of the id, since tar is asked for just that top
 * folder.
 */
const pack = (files: Record<string, Buffer>) => packVoice('vits-piper-en_US-test-medium', files);
const model = voiceModel();
/**
 * The last two must not survive the install: tar is told to exclude espeak-ng-data and *.py.
 */
const PARTS = {
  'en_US-test-medium.onnx': model['voice.onnx'],
  'tokens.txt': model['tokens.txt'],
  'en_US-test-medium.onnx.json': Buffer.from('{ "espeak": { "voice": "en-us" } }'),
  MODEL_CARD: Buffer.from('A voice of tones.'),
  'espeak-ng-data/en_dict': Buffer.from('doubled'),
  'vits-piper.py': Buffer.from('import os'),
};

/** A server that has one voice, and a computer that has none. */
async function start(archive: Buffer, entry: Partial<VoiceEntry> = {}, answer?: RequestListener) {
  const server: Server = createServer(answer ?? ((_, response) => response.end(archive)));
  // Port 0 lets the system pick a free one, so the address can be read only after listening has
  // begun.
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  const lines: string[] = [];
  const log = (line: unknown) => lines.push(String(line));
  const host = createModelHost({ name: 'voice', script, log, isUrgent: true });
  ended.push(
    host.stop,
    () => server.closeAllConnections(),
    () => server.close(),
  );
  const folder = mkdtempSync(path.join(tmpdir(), 'voices-'));
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const voice = createVoice({
    logger: { info: log, warn: log },
    catalogue: {
      base: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      voices: { en: { id: 'en_US-test-medium', bytes: archive.length, sha256, ...entry } },
    },
    folder,
    host,
  });
  return { voice, folder, lines, english: () => voice.status().voices.en };
}

it('brings a voice, unpacks what it needs of it, and speaks with it', async () => {
  const archive = pack(PARTS);
  const asked: (string | undefined)[] = [];
  const { voice, folder, lines } = await start(archive, {}, ({ headers, url }, response) => {
    asked.push(`${url} ${headers.range}`);
    if (headers.range) {
      // "bytes=500-" gives 500, so the second answer holds just the part that the first one left
      // out.
      response.writeHead(206).end(archive.subarray(Number(/\d+/.exec(headers.range)?.[0])));
      return;
    }
    // The full length is promised but only 500 bytes are sent, so the client can tell that the
    // download broke off.
    response.writeHead(200, { 'content-length': archive.length }).write(archive.subarray(0, 500));
    // The pause lets those 500 bytes get through first; the range expected below depends on their
    // arrival.
    setTimeout(() => response.destroy(), 50);
  });
  const seen = vi.fn();
  voice.onChange(({ voices }) => seen(voices.en?.downloading?.total, voices.en?.installed));
  // Both codes mean the voice "en", so they must share one download: the two requests below are
  // its start and its continuation, not one for each call.
  await Promise.all([voice.download('en-US'), voice.download('en')]);

  expect(asked).toEqual([
    '/vits-piper-en_US-test-medium.tar.bz2 undefined',
    '/vits-piper-en_US-test-medium.tar.bz2 bytes=500-',
  ]);
  expect([seen.mock.calls[0], seen.mock.lastCall]).toEqual([
    [archive.length, false],
    [undefined, true],
  ]);
  // Neither the archive nor a work folder may stay behind beside the voice.
  expect(readdirSync(folder)).toEqual(['en_US-test-medium']);
  expect(readdirSync(path.join(folder, 'en_US-test-medium')).sort()).toEqual([
    '.verified',
    'MODEL_CARD',
    'en_US-test-medium.onnx',
    'en_US-test-medium.onnx.json',
    'tokens.txt',
  ]);
  // "en-us" comes from the voice's own JSON file, and the type falls back to "espeak" because that
  // file names no phoneme_type.
  expect(JSON.parse(readFileSync(path.join(folder, 'en_US-test-medium/.verified'), 'utf8'))).toMatchObject({
    onnx: model['voice.onnx'].length,
    tokens: model['tokens.txt'].length,
    espeak: 'en-us',
    type: 'espeak',
  });
  expect((await voice.synth('Hello there.', 'en')).samples.length).toBeGreaterThan(10_000);
  expect(lines).toContain('local voice: en_US-test-medium downloaded and verified');

  // The record still holds the old size of the tokens, so a file cut short afterwards makes the
  // voice count as not installed.
  truncateSync(path.join(folder, 'en_US-test-medium/tokens.txt'), 10);
  expect(voice.installed('en')).toBe(false);
});

it('keeps all of a voice that reads its text itself, and needs no espeak-ng for it', async () => {
  // For a melo voice the unpacked folder itself is moved into place, so "dict" stays, though it is
  // not among the parts that moveParts() knows.
  const archive = packVoice('a-melo-voice', { ...meloModel(), 'dict/words': Buffer.from('你好') });
  const { voice, folder } = await start(archive, { id: 'melo', file: 'a-melo-voice', kind: 'melo', threads: 4 });
  await voice.download('en');
  expect(readdirSync(path.join(folder, 'melo')).sort()).toEqual([
    '.verified',
    'dict',
    'lexicon.txt',
    'model.onnx',
    'tokens.txt',
  ]);
  expect(voice.espeakOk('en')).toBe(true);
  const clauses: number[] = [];
  const onChunk = (_samples: Float32Array, rate: number) => clauses.push(rate);
  expect((await voice.synth('你好。你好！', 'en', { onChunk })).sampleRate).toBe(44_100);
  // Two sentences give two clauses at the model's own rate. espeak is still null, as the kind
  // alone answered espeakOk() and no phonemes were asked for.
  expect([clauses, voice.status().espeak]).toEqual([[44_100, 44_100], null]);
});

const { 'tokens.txt': _, ...withoutTokens } = PARTS;

// The damaged archive passes the checksum, because start() hashes whatever it serves, so it is tar
// that refuses it. Missing tokens get past moveParts(), which tolerates absent files, and are
// caught by the size check after it.
it.each([
  ['another file', pack(PARTS), { sha256: '0'.repeat(64) }, /^the archive is not the one expected \(checksum\)$/],
  ['a damaged archive', Buffer.from('no archive at all'), {}, /^tar: /],
  ['an archive without tokens', pack(withoutTokens), {}, /^the archive has no model$/],
  ['no digest', pack(PARTS), { sha256: '' }, /does not know where/],
])('keeps nothing of %s, and says why', async (__, archive, entry, why) => {
  const { voice, folder, english } = await start(archive, entry);
  await voice.download('en');
  expect(english()).toMatchObject({ installed: false, downloading: null, error: expect.stringMatching(why) });
  expect(readdirSync(folder)).toEqual([]);
});

it('keeps nothing of a download that is cancelled, and tells of no error', async () => {
  const { voice, folder, english } = await start(Buffer.alloc(9000), {}, (_request, response) => {
    // The answer is never ended, so the download stays open until it is cancelled.
    response.writeHead(200, { 'content-length': 9000 }).write('a beginning');
  });
  const download = voice.download('en');
  await vi.waitFor(() => expect(english()?.downloading?.done).toBeGreaterThan(0), 5000);
  // "en-GB" has to reach the download that was started as "en".
  voice.cancel('en-GB');
  await download;
  expect(english()).toMatchObject({ installed: false, downloading: null, error: null });
  expect(readdirSync(folder)).toEqual([]);
});

// The files written below are 7 and 5 bytes long. A record with sizes is compared with those, so 6
// for the tokens fails. The date is not JSON and null is no record; both read as an empty record,
// and the sizes in "was" decide.
it.each([
  ['{ "onnx": 7, "tokens": 5 }', true],
  ['{ "onnx": 7, "tokens": 6 }', false],
  // Older versions wrote the date alone.
  ['2024-05-01T10:00:00.000Z', true],
  ['null', true],
])('knows from %s whether a voice is whole', async (record, whole) => {
  const { voice, folder } = await start(Buffer.alloc(1), { was: [7, 5] });
  writeFiles(path.join(folder, 'en_US-test-medium'), {
    'en_US-test-medium.onnx': Buffer.from('a model'),
    'tokens.txt': Buffer.from('words'),
    '.verified': Buffer.from(record),
  });
  expect(voice.installed('en')).toBe(whole);
});

it('takes the voices of a developer as they come out of their archives', async () => {
  const developed = mkdtempSync(path.join(tmpdir(), 'developed-'));
  vi.stubEnv('MURVO_VOICES_DIR', developed);
  // Unpacked by hand, the folder keeps its archive's name and has no .verified, so the model and
  // tokens need only be there and not empty.
  execFileSync('tar', ['-xj', '-C', developed], { input: pack(PARTS) });
  const { voice } = await start(Buffer.alloc(1));
  expect(voice.installed('en')).toBe(true);
  expect((await voice.synth('Hello.', 'en')).samples.length).toBeGreaterThan(0);
});

it('has a voice for a language in each of its countries', () => {
  const catalogue = readVoiceCatalogue();
  // Case is ignored and a country or script falls back to its language, as "zh-Hant" does to "zh".
  // "constructor" finds nothing because only the catalogue's own keys count, not inherited ones.
  const codes = ['EN-us', 'pt-BR', 'zh-Hant', 'ja', 'constructor', ''];
  expect(codes.map((code) => langOf(code, catalogue))).toEqual(['en', 'pt', 'zh', '', '', '']);
});
