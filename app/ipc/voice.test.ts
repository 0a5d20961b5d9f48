/*
 * Runs the voice handlers against a scripted service, with real clip files in a temporary folder.
 * Each test has its own rig: it scripts answers by path, asks through a channel, and then checks
 * the replies, the requests that the service received, the files, and what the rig noted in its
 * log and its list of deeds. Answers for one path are used up in the order in which they were
 * scripted, so the scripts must follow the order of the requests.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { NOWHERE, type Rig, startHandlers, TOKEN } from './testing';

let rig: Rig;
let downloads: string;
let folder: string;
beforeEach(async () => {
  downloads = mkdtempSync(path.join(tmpdir(), 'murvo-voice-'));
  // The same subfolder that the clips are written to. It comes into being with the first clip, so
  // a test that puts files there itself must voice something first.
  folder = path.join(downloads, 'Murvo');
  rig = await startHandlers({ downloads });
});
afterEach(async () => {
  // The time-out test fakes the timers; the real ones must be back before the rig is ended.
  vi.useRealTimers();
  await rig.end();
  rmSync(downloads, { recursive: true });
});

const SAY = '/v1/voice/say';
const say = async (payload: object): Promise<Record<string, unknown>> =>
  Object(await rig.ask('voice-say', { text: 'Hello', ...payload }));
/** Every answer has other sound. */
const speak = (times = 1) => {
  // The bodies are numbered so that a test can tell which answer became which file.
  for (let count = 1; count <= times; count += 1) rig.service.control.script({ path: SAY, body: `sound ${count}` });
};

describe('a text read aloud', () => {
  it('becomes a file of its own, once for each text, voice, language and entry', async () => {
    // Two answers for the two different requests, and the third for the text that is voiced again
    // after its file is gone.
    speak(3);
    const first = await say({ historyId: 'h1' });
    const other = await say({ historyId: 'h1', voice: 'm2', language: 'de' });
    // Only the first name is matched: a second clip within the same second gets "-2" at its end
    // and would not fit this pattern.
    expect(first).toEqual({ ok: true, file: expect.stringMatching(/\/Murvo\/murvo-\d{4}-\d\d-\d\d-\d{6}\.mp3$/) });
    expect([first.file, other.file].map((file) => readFileSync(String(file), 'utf8'))).toEqual(['sound 1', 'sound 2']);
    // Each call of `asked` gives the requests since the call before, which is why the cached reply
    // below leaves an empty list.
    expect(rig.asked()).toEqual([
      [`POST ${SAY}`, { text: 'Hello', language: null, history_id: 'h1' }],
      [`POST ${SAY}`, { text: 'Hello', language: 'de', voice: 'm2', history_id: 'h1' }],
    ]);

    // The spaces are trimmed before the key is built, so this is the same text.
    expect(await say({ historyId: 'h1', text: ' Hello ' })).toEqual({ ...first, cached: true });
    expect(rig.asked()).toEqual([]);
    // With the file gone, the remembered path is worth nothing and the service is asked a third
    // time.
    rmSync(String(first.file));
    expect(await say({ historyId: 'h1' })).not.toHaveProperty('cached');
    expect(rig.asked()).toHaveLength(1);
  });

  it.each([
    ['voice-delete', {}, '/v1/voice'],
    ['voice-enroll', { audio: new Uint8Array(9) }, '/v1/voice/enroll'],
  ])('is read anew once the person’s own voice is another: %s', async (channel, payload, path) => {
    speak(2);
    await say({ voice: 'own' });
    // The change fails first and succeeds the second time. The clip must outlive the failure,
    // since the person's voice is then still the former one.
    rig.service.control.script({ path, status: 500 }, { path, body: {} });
    await rig.ask(channel, payload);
    expect(await say({ voice: 'own' })).toMatchObject({ cached: true });
    await rig.ask(channel, payload);
    expect(await say({ voice: 'own' })).not.toHaveProperty('cached');
  });

  it('is read anew in the voice and the language chosen meanwhile, when it names none', async () => {
    // One answer for each reading that is not cached: the plain one, "m2" in German, the plain one
    // after the new choice, and the plain one in French. The last request names both voice and
    // language, so neither change touches it.
    speak(4);
    rig.service.control.script({ path: '/v1/voice/voices/selected', body: {} });
    await say({});
    await say({ voice: 'm2', language: 'de' });
    await rig.ask('voice-select', { id: 'm3' });
    expect(await say({})).not.toHaveProperty('cached');
    rig.world.settings.defaultOutputLanguage = 'fr';
    expect(await say({})).not.toHaveProperty('cached');
    expect(await say({ voice: 'm2', language: 'de' })).toMatchObject({ cached: true });
  });

  it.each([
    [422, { detail: { message: 'too long' } }, 'too long'],
    [401, { detail: 'Sign in again.' }, 'Sign in again.'],
    [500, undefined, '500'],
    [502, '<html>Bad gateway</html>', '502'],
  ])('tells why it could not be: %i', async (status, body, message) => {
    rig.service.control.script({ path: SAY, status, body });
    expect(await say({})).toEqual({ ok: false, status, message });
    // The 401 row gives this its point: a refused reading does not sign the person out.
    expect(rig.world.token).toBe(TOKEN);
  });

  it('is no clip without a sound', async () => {
    const page = '<html>Sign in to the Wi-Fi';
    // The second answer is a page where sound was expected, as a Wi-Fi login gives it. It must be
    // reported as a network error and not be saved as a clip.
    rig.service.control.script({ path: SAY, status: 204 }, { path: SAY, body: page }, { path: SAY, body: 'sound' });
    expect(await say({})).toEqual({ ok: false });
    expect(await say({})).toEqual({ ok: false, message: 'network error' });
    expect(await say({})).toEqual({ ok: true, file: expect.any(String) });
  });

  it('is given up after a minute and a half, also in the middle of its sound', async () => {
    // Only these two are faked, so that the exchange with the test service goes on in real time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    rig.service.control.script({ path: SAY, hang: 'body' });
    const reply = say({});
    // The clock may move only once the request has arrived; otherwise the test might jump ahead
    // before the wait has begun.
    await rig.service.control.waitFor(SAY);
    vi.advanceTimersByTime(90_000);
    expect(await reply).toEqual({ ok: false, message: 'request timed out' });
    expect(rig.world.log).toEqual(['WARN voice say failed (timeout 90s): request timed out']);
  });
});

it('fetches what the service has read aloud before, and takes "not yet" quietly', async () => {
  const where = { path: '/v1/voice/audio/h1' };
  rig.service.control.script({ ...where, status: 404 }, { ...where, status: 204 }, { ...where, body: 'sound' });
  const fetch = () => rig.ask('voice-audio', { historyId: 'h1' });
  // The 404 keeps its status in the reply, while an empty success has none to tell. Neither leaves
  // a line in the log.
  expect([await fetch(), await fetch()]).toEqual([{ ok: false, status: 404 }, { ok: false }]);
  expect(rig.world.log).toEqual([]);
  expect(await fetch()).toMatchObject({ ok: true });
  expect(rig.service.control.find(where.path)[0]?.headers).toMatchObject({
    authorization: `Bearer ${TOKEN}`,
    'x-murvo-device': 'device-1',
  });
  rig.world.settings.apiBaseUrl = NOWHERE;
  expect(await fetch()).toEqual({ ok: false, message: 'network error' });
});

it('throws its own clips away after a month, and nothing else', async () => {
  speak(2);
  await say({});
  // One day beyond the thirty that clips are kept.
  const old = new Date(Date.now() - 31 * 24 * 3600 * 1000);
  for (const name of ['murvo-old.mp3', 'murvo-new.mp3', 'song.mp3']) {
    writeFileSync(path.join(folder, name), '');
    if (name !== 'murvo-new.mp3') utimesSync(path.join(folder, name), old, old);
  }
  // Old files are cleared when a clip is added, so a second text is needed to set it off.
  await say({ text: 'Bye' });
  const names = readdirSync(folder);
  // The two clips voiced here, the fresh one and the song remain. Only "murvo-old.mp3" has both
  // the name of a clip and the age; "song.mp3" is as old but has another name.
  expect(names).toHaveLength(4);
  expect(names).toEqual(expect.arrayContaining(['murvo-new.mp3', 'song.mp3']));
});

describe('a clip is handed on', () => {
  it('to the clipboard, into its folder and into other windows', async () => {
    speak();
    const { file } = await say({});
    expect(await rig.ask('voice-copy', { file })).toEqual({ ok: true, file });
    expect(await rig.ask('voice-save', { file })).toEqual({ ok: true, file });
    // This channel takes the bare path, not an object. It gives no reply, but it must be awaited
    // before its deed can be checked.
    await rig.handlers.oneWays['drag-file'](file);
    const formats = { 'text/uri-list': `file://${file}\r\n` };
    // One entry from copying, two from saving, which also fills the clipboard, and one from
    // dragging.
    expect(rig.world.done).toEqual([
      `clipboard ${JSON.stringify({ text: file, formats })}`,
      `own clip ${file}`,
      `reveal ${file}`,
      `drag ${file}`,
    ]);
  });

  it('only when it is one of ours and still there', async () => {
    // It is named like a clip and exists, but lies one folder too high. The path with ".." below
    // leads to the same file and fails because the folder part is compared as written.
    const secret = path.join(downloads, 'murvo-secret.mp3');
    writeFileSync(secret, '');
    const gone = path.join(folder, 'murvo-gone.mp3');
    for (const file of [secret, gone, `${folder}/../murvo-secret.mp3`, '/etc/passwd', '', null]) {
      expect(await rig.ask('voice-copy', { file })).toEqual({ ok: false });
      expect(await rig.ask('voice-save', { file })).toEqual({ ok: false });
      await rig.handlers.oneWays['drag-file'](file);
    }
    expect(rig.world.done).toEqual([]);
  });
});

it('builds the person’s own voice with their consent', async () => {
  const where = { path: '/v1/voice/enroll' };
  rig.service.control.script(
    { ...where, body: { provider: 'own' } },
    { ...where, status: 422, body: { detail: 'too short' } },
  );
  const enroll = (language: string) => rig.ask('voice-enroll', { audio: new Uint8Array(9), language });
  expect(await enroll('auto')).toEqual({ ok: true, status: { provider: 'own' } });
  expect(await enroll('de')).toEqual({ ok: false, status: 422, message: 'too short' });
  const fields = rig.service.control
    .find(where.path)
    .map(({ parts }) => parts?.map(({ name, file, text }) => [name, file ?? text]));
  const sample = [
    ['audio', 'voice.webm'],
    ['consent', 'true'],
  ];
  // "auto" is no language to send: the first request has no such field, the second has "de".
  // Consent goes with both.
  expect(fields).toEqual([sample, [...sample, ['language', 'de']]]);
});

it('shows voices and the person’s own one, or nothing', async () => {
  const catalogue = { voices: [], selected: 'm3' };
  // The two refusals serve the second catalogue and the status. Both replies are null, but only
  // the catalogue's failure is logged, and the token stays.
  rig.service.control.script(
    { path: '/v1/voice/voices', body: catalogue },
    { path: '/v1/voice*', times: 2, status: 401 },
  );
  expect(await rig.ask('voice-catalogue')).toEqual(catalogue);
  expect([await rig.ask('voice-catalogue'), await rig.ask('voice-status')]).toEqual([null, null]);
  expect([rig.world.token, rig.world.log]).toEqual([TOKEN, ['WARN voice catalogue failed: HTTP 401']]);
});
