/*
 * Runs dictations end to end against a scripted service and checks what comes of them: the text
 * pasted, the state of the pill, the messages pushed to the window and the copies left on disk. A
 * test lists the service's answers in order, speaks and hands over a recording through the rig,
 * then moves the fake clock to the moment it wants to look at. Rigs started in one test share a
 * folder on disk, so a second one plays the next run of the program and finds what the first has
 * left. The order of answers matters, since a request takes the next one whatever recording it
 * carries.
 */
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { steadyNow } from '../core/steady-clock';
import { ApiError, NETWORK_ERROR, TIMED_OUT } from '../service/answers';
import type { RequestOptions } from '../service/api-request';
import type { Settings } from '../shared/settings';
import { PASTED, type Rig, type RigOptions, startDictation } from './testing';

/**
 * Made anew before a test and read by `start` and `onDisk`. Two rigs in one test therefore see the
 * same kept recordings.
 */
let userData: string;
beforeEach(() => {
  // Has to come before a rig is started, or its retries and pill times would run on the real
  // clock.
  vi.useFakeTimers();
  userData = mkdtempSync(path.join(tmpdir(), 'murvo-dictate-'));
});
afterEach(() => vi.useRealTimers());

/**
 * Moves the fake clock and lets waiting promises go on as well. `pass(0)` therefore moves no time,
 * but lets the work that is already due get done.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * The cause is what the log line about a retry quotes, so it has to be there besides the message.
 */
const noNetwork = () => new Error(NETWORK_ERROR, { cause: new Error('read ECONNRESET') });
/**
 * The raw text is in lower case so that a test can tell it from the final one: "Hello" comes with
 * "hello" and the id "id-Hello".
 */
const words = (text: string) => ({ id: `id-${text}`, final_text: text, raw_text: text.toLowerCase(), language: 'en' });

/** Answers the dictations one after the other; a promise is answered when the test says so. */
function start(answers: unknown[], options: Partial<RigOptions> = {}) {
  // Filled before the answer is awaited, so a request that hangs or fails counts as sent too. The
  // audio is left out, which leaves plain text fields to compare.
  const sent: { token: unknown; fields: Record<string, unknown> }[] = [];
  const rig = startDictation({
    userData,
    apiRequest: async (_base, _method, _path, { token, form }: RequestOptions = {}) => {
      sent.push({ token, fields: Object.fromEntries([...(form ?? [])].filter(([name]) => name !== 'audio')) });
      // A plain value and a promise both work here. An `Error` is thrown even when it comes out of
      // a resolved promise, so a test can let a pending request fail by resolving it with an
      // `ApiError`. When the list has run out, the answer is undefined.
      const answer = await answers.shift();
      if (answer instanceof Error) throw answer;
      return answer;
    },
    ...options,
  });
  return { rig, sent };
}

/**
 * Plays one second of speech: begin, the page's word that sound is coming, 1000 ms, end. Nothing
 * is handed over yet, so a test can change the account or the page in between.
 */
async function speak(rig: Rig) {
  // Not awaited, because it is the call to `rec-live` further down that tells the recording the
  // microphone is on.
  void rig.recording.beginRecording();
  await pass(0);
  rig.requests['rec-live'](null);
  await pass(1000);
  rig.recording.endRecording();
}

/**
 * Options given here override the default sound and serial. The `pass(0)` lets the request go out
 * before the test goes on.
 */
async function handOver(rig: Rig, options: object = {}) {
  const recording = { audio: new Uint8Array(3000), liveSerial: rig.serial(), ...options };
  const reply = Promise.resolve(rig.requests.dictate(recording));
  await pass(0);
  // Wrapped in an object on purpose. An async function that returned the bare promise would wait
  // for it, and a test could then do nothing between the handing over and the answer.
  return { reply };
}

async function say(rig: Rig, options: object = {}) {
  await speak(rig);
  return handOver(rig, options);
}

/**
 * Counts the sound files alone; whatever else lies in the folder does not matter.
 */
const onDisk = () => {
  const folder = path.join(userData, 'pending');
  return readdirSync(folder).filter((name) => name.endsWith('.webm')).length;
};

describe('the request', () => {
  const defaults = { private: 'false', tone: 'none', audience: 'none', source_language: 'auto' };
  // The columns are the title, what the page hands over, the settings changed, and the fields the
  // service must get. The comparison covers the whole form, so a field that should have been left
  // out, such as an empty role, fails the test too.
  it.each<[string, object, Partial<Settings>, object]>([
    ['nothing chosen', {}, {}, defaults],
    [
      'an empty written language takes the setting',
      { outputLanguage: '' },
      { defaultOutputLanguage: 'en' },
      { ...defaults, output_language: 'en' },
    ],
    ['"hy" is no translation', {}, { defaultOutputLanguage: 'hy' }, defaults],
    ['"hye" is one', { outputLanguage: 'hye' }, {}, { ...defaults, output_language: 'hye' }],
    ['an empty role is a choice', { role: '' }, { defaultRole: 'boss' }, defaults],
    ['a missing one is not', {}, { defaultRole: 'boss' }, { ...defaults, role: 'boss' }],
    ['word for word beats any tone', { tone: 'warm' }, { verbatim: true }, { ...defaults, tone: 'verbatim' }],
    ['only true is private', { private: 'yes', sourceLanguage: 'ru' }, {}, { ...defaults, source_language: 'ru' }],
  ])('%s', async (_, options, settings, fields) => {
    const { rig, sent } = start([words('Hello')]);
    // Has to happen before the recording is handed over, because that is when the settings are
    // read.
    Object.assign(rig.world.settings, settings);
    await say(rig, options);
    expect(sent[0]?.fields).toEqual(fields);
  });
});

describe('an answer', () => {
  it('is pasted and shown, remembered, and its copy deleted', async () => {
    const { rig } = start([words('Hello')]);
    const { reply } = await say(rig);
    expect(await reply).toMatchObject({ ok: true, result: { final_text: 'Hello' } });
    expect(rig.pasted).toEqual(['Hello']);
    expect(rig.hud()).toMatchObject({ state: 'done', text: 'Hello', app: 'Editor', pasted: true, copied: false });
    expect(rig.shown.last).toMatchObject({ text: 'Hello', raw: 'hello', historyId: 'id-Hello', spoken: 'en' });
    expect(onDisk()).toBe(0);
    // The result does not stay on the pill: 3.8 seconds later it is at rest.
    await pass(3800);
    expect(rig.hud()).toEqual({ state: 'idle' });
  });

  // The columns are the title, the choices, changes to the answer, changes to the outcome of
  // pasting, the state of the pill and the number of texts given to the paste step. That number is
  // 1 also when the text went to the clipboard or the paste failed, because it counts what was
  // handed to that step and not what arrived.
  it.each([
    ['stays in the window', { keepInApp: true }, {}, {}, 'idle', 0],
    ['that is blank', {}, { final_text: ' ' }, {}, 'idle', 0],
    ['without cleanup', {}, { degraded: true }, {}, 'notice', 1],
    ['in copy mode', {}, {}, { method: 'clipboard' }, 'done', 1],
    ['that could not be pasted', {}, {}, { ok: false }, 'done', 1],
  ])('%s', async (_, options, answer, paste, state, pasted) => {
    const { rig } = start([{ ...words('Hello'), ...answer }]);
    rig.world.paste = { ...PASTED, ...paste };
    const { reply } = await say(rig, options);
    expect(await reply).toMatchObject({ ok: true });
    expect(rig.hud()?.state).toBe(state);
    expect(rig.pasted).toHaveLength(pasted);
  });
});

describe('two dictations at once', () => {
  // Both promises are made at once and put their resolvers into `answer` in that order, so
  // `answer[0]` belongs to the first request and `answer[1]` to the second, whichever the test
  // calls first.
  function twice() {
    const answer: ((answer: object) => void)[] = [];
    const later = () => new Promise((resolve) => answer.push(resolve));
    return { answer, ...start([later(), later()]) };
  }

  // A late text is still written, since the person did say it. The pill and the last shown text
  // must not go back to the older dictation, though.
  it('answered in the wrong order: both are written, the pill shows the newer', async () => {
    const { rig, answer } = twice();
    await say(rig);
    await say(rig);
    answer[1]?.(words('Second'));
    await pass(0);
    answer[0]?.(words('First'));
    await pass(0);
    expect(rig.pasted).toEqual(['Second', 'First']);
    expect(rig.hud()).toMatchObject({ state: 'done', text: 'Second' });
    expect(rig.shown.last?.text).toBe('Second');
  });

  // The paste outcome is changed for the first answer alone and put back before the second comes.
  // The second takes the pill at once; what the first has to say waits for its turn and is shown
  // about four seconds later.
  it.each([
    ['left on the clipboard', { method: 'clipboard' }, { copied: true }],
    ['has met no field', { missed: Promise.resolve() }, { pasted: false }],
  ])('the first %s while the second has the pill: it says so afterwards', async (_, paste, told) => {
    const { rig, answer } = twice();
    await say(rig);
    await say(rig);
    rig.world.paste = { ...PASTED, ...paste };
    answer[0]?.(words('First'));
    // Lets the first text be pasted while the changed outcome still holds. Without it both texts
    // would meet the normal one.
    await pass(0);
    rig.world.paste = PASTED;
    answer[1]?.(words('Second'));
    await pass(100);
    expect(rig.hud()).toMatchObject({ state: 'done', text: 'Second', copied: false, pasted: true });
    await pass(4000);
    expect(rig.hud()).toMatchObject({ state: 'done', text: 'First', ...told });
  });

  // Time is counted per recording from its own handing over: the first is answered 500 ms after
  // it, the second 700 ms after its own, although the two overlap. The first text is pasted at
  // once, but the pill goes on showing the recording.
  it('the first answered while the second is spoken: the pill keeps saying so, and each has its own time', async () => {
    const { rig, answer } = twice();
    await say(rig);
    setTimeout(() => answer[0]?.(words('First')), 500);
    // Not awaited, so that the test can look at the pill in the middle of the second recording.
    const speaking = speak(rig);
    await pass(600);
    expect(rig.pasted).toEqual(['First']);
    expect(rig.hud()).toEqual({ state: 'recording' });
    await speaking;
    expect(rig.hud()).toEqual({ state: 'processing' });
    const { reply } = await handOver(rig);
    await pass(700);
    answer[1]?.(words('Second'));
    await reply;
    expect(rig.facts).toMatchObject({ 'id-First': { ms: 500 }, 'id-Second': { ms: 700 } });
    expect(rig.hud()).toMatchObject({ state: 'done', ms: 700 });
  });

  // The failure comes 500 ms after the first handing over, while the second is being spoken, and
  // must wait. After the second answer the pill says done at 3000 ms, tells the failure at 4100 ms
  // and is at rest by 6700 ms.
  it('the first fails while the second is spoken: that is told when the pill rests', async () => {
    const { rig, answer } = twice();
    await say(rig);
    setTimeout(() => answer[0]?.(new ApiError(422, 'no')), 500);
    await say(rig);
    // `pill` holds the states shown so far, so this also catches an error that flashed up and was
    // covered again.
    expect(rig.pill.map(({ state }) => state)).not.toContain('error');
    answer[1]?.(words('Second'));
    await pass(3000);
    expect(rig.hud()?.state).toBe('done');
    await pass(1100);
    expect(rig.hud()).toMatchObject({ state: 'error', error: 'hudFailed' });
    await pass(2600);
    expect(rig.hud()).toEqual({ state: 'idle' });
  });
});

describe('without a connection', () => {
  // The second try falls within the first two seconds and fails too, which makes the next wait
  // 6000 ms. Waking the waiters ends that wait early; the clock is not moved again before the
  // reply comes.
  it('it is sent again, sooner when the service is back', async () => {
    const { rig } = start([noNetwork(), noNetwork(), words('Hello')]);
    const { reply } = await say(rig);
    expect(rig.hud()).toEqual({ state: 'processing', busy: 'hudRetrying' });
    await pass(2000);
    expect(rig.lines.at(-1)).toBe('dictation did not reach the server (read ECONNRESET); try 3 in 6000 ms');
    rig.wakeReachableWaiters();
    expect(await reply).toMatchObject({ ok: true });
    expect(onDisk()).toBe(0);
  });

  // Five tries and the waits between them fit into 63 seconds. After that the recording is kept
  // and the pill goes on offering it, here for at least another 59 seconds.
  it('five times in vain, it stays on disk; Retry writes it where the person is', async () => {
    const { rig, sent } = start([...[...Array(5)].map(noNetwork), words('Hello')]);
    const { reply } = await say(rig);
    await pass(63_000);
    expect(await reply).toEqual({ ok: false, status: 0, message: 'dictationKept', kept: true });
    expect(sent).toHaveLength(5);
    expect(rig.hud()).toEqual({ state: 'error', error: 'hudKeptRecording', kept: true });
    await pass(59_000);
    expect(rig.hud()?.state).toBe('error');

    // The second argument says that a person asked for it. The health poll leaves it out and is
    // held to stricter rules about what it may send.
    await rig.resendKept('Retry on the pill', true);
    expect(rig.pasted).toEqual(['Hello']);
    expect(onDisk()).toBe(0);
  });

  // The three answers are for opening the stream, for the stream's end, and for the whole
  // recording sent instead. The stream is lost 100 seconds after the test began, one of which went
  // into speaking. The new request must still have more than 120 seconds from now, and not what
  // was left over from the stream.
  it('lost late in a streamed dictation, the whole recording has its full time', async () => {
    const lost = new Promise((_, fail) => setTimeout(() => fail(noNetwork()), 100_000));
    const { rig } = start([{ id: 'live-1' }, lost, new Promise(() => {})]);
    await speak(rig);
    rig.requests['live-start']({ serial: rig.serial() });
    await handOver(rig);
    await pass(100_000);
    expect(rig.forPill.answerDueAt()).toBeGreaterThan(steadyNow() + 120_000);
  });

  // The recording is on disk and also in the hands of its first request. Sending it from both
  // sides would write the text twice, so Retry has to pass over it.
  it('one that waits for its next try is not sent by Retry as well', async () => {
    const { rig, sent } = start([noNetwork(), words('Hello')]);
    const { reply } = await say(rig);
    await rig.resendKept('Retry on the pill', true);
    expect(sent).toHaveLength(1);
    rig.wakeReachableWaiters();
    await reply;
    expect(rig.pasted).toEqual(['Hello']);
  });

  // The two tones serve as name tags: "warm" is the older recording and must go first. Its answer
  // comes after 500 ms, in the middle of the new speech, so it is delivered to the window, and
  // "firm" stays on disk because somebody is speaking.
  it('what an earlier run has left goes into the window, oldest first, until somebody speaks', async () => {
    const failing = start([...Array(5)].map(noNetwork)).rig;
    await say(failing, { tone: 'warm' });
    await say(failing, { tone: 'firm' });
    await pass(200_000);

    const held = new Promise((resolve) => setTimeout(() => resolve(words('Old')), 500));
    const { rig, sent } = start([held, words('Newer')]);
    void rig.resendKept('the health poll');
    await speak(rig);
    expect(sent.map(({ fields }) => fields.tone)).toEqual(['warm']);
    expect(rig.pasted).toEqual([]);
    // The window is told the number of recovered texts. They are not pasted, since the cursor may
    // be anywhere by now.
    expect(rig.pushed).toContainEqual({ push: 'recovered', payload: { count: 1 } });
    expect(onDisk()).toBe(1);
  });

  // The pieces reach the disk while the person speaks, so a sudden end loses nothing that had
  // arrived. The file must hold them joined in order, and the next run sends it like any other
  // kept recording.
  it('what was being said when the program died is sent by the next run', async () => {
    const { rig: died } = start([]);
    void died.recording.beginRecording();
    await pass(0);
    const serial = died.serial();
    died.requests['live-start']({ serial });
    for (const piece of ['What was', ' said']) died.oneWays['live-chunk']({ serial, audio: Buffer.from(piece) });
    // Nobody sends it before it is over.
    await died.resendKept('Retry on the pill', true);
    const folder = path.join(userData, 'pending');
    const [recording = ''] = readdirSync(folder).filter((name) => name.endsWith('.webm'));
    expect(String(readFileSync(path.join(folder, recording)))).toBe('What was said');

    const { rig } = start([words('What was said')]);
    await rig.resendKept('the health poll');
    expect([rig.pasted, onDisk()]).toEqual([[], 0]);
  });

  // The window cannot look up a private text, so the message has to carry the texts themselves,
  // joined by an empty line, with a count of 0. It waits until the page is ready and the owner is
  // signed in; showing the window to somebody else must push nothing.
  it('a private one too, whose text no journal has', async () => {
    const failing = start([...Array(5)].map(noNetwork)).rig;
    await say(failing, { private: true });
    await say(failing, { private: true });
    await pass(200_000);
    const { rig } = start([words('One'), words('Two')]);
    rig.world.page = 'loading';
    await rig.resendKept('the health poll');
    const { email } = rig.world;
    Object.assign(rig.world, { page: 'ready', email: 'bob@example.org' });
    rig.emit('show');
    expect(rig.pushed).toEqual([]);
    rig.world.email = email;
    rig.emit('show');
    expect(rig.pushed).toEqual([{ push: 'recovered', payload: { count: 0, text: 'One\n\nTwo' } }]);
  });

  // A recording from an earlier run stays one for the window after another five tries in vain.
  // Even Retry by hand must not paste it, although Retry does paste a recording made in the same
  // run.
  it('that stays so when it fails once more: nobody expects it at the cursor', async () => {
    const failing = start([...Array(5)].map(noNetwork)).rig;
    await say(failing);
    await pass(63_000);

    const { rig } = start([...[...Array(5)].map(noNetwork), words('Old')]);
    rig.world.page = 'loading';
    void rig.resendKept('the health poll');
    await pass(63_000);
    expect(rig.hud()).toMatchObject({ state: 'error', kept: true });
    await rig.resendKept('Retry on the pill', true);
    expect([rig.pasted, rig.pushed]).toEqual([[], []]);
    // Nobody would learn of it from a page that is not there yet.
    rig.world.page = 'ready';
    rig.emit('page-loaded');
    expect(rig.pushed).toContainEqual({ push: 'recovered', payload: { count: 1 } });
    expect(onDisk()).toBe(0);
  });
});

// While the program quits, a recording without a copy is written to disk. This one has its copy
// already, so the count must stay at 1 and no sixth request may go out.
it('what is on disk already is not written once more while the program quits', async () => {
  const { rig, sent } = start([...Array(5)].map(noNetwork));
  await say(rig);
  await pass(63_000);
  rig.leave();
  await rig.resendKept('the health poll');
  expect(onDisk()).toBe(1);
  expect(sent).toHaveLength(5);
});

describe('a final answer', () => {
  // The last column is the number of copies that remain. The health poll must send none of them
  // again, which is why one request is expected after it. Retry finds something to send just where
  // a copy was left, so the number of pasted texts equals the number of copies.
  it.each([
    ['refused', new ApiError(422, 'too quiet'), { status: 422, message: 'too quiet' }, 0],
    [
      'from a device that is not known',
      new ApiError(400, '', { detail: { error: 'device_required' } }),
      { status: 400, message: 'This device could not be identified.' },
      0,
    ],
    // The service may have the words or not: another try is the person's to make.
    ['broken off by the service', new ApiError(503, 'busy'), { status: 503, message: 'busy', kept: true }, 1],
    ['out of time', new Error(TIMED_OUT), { status: 0, message: 'networkError', kept: true }, 1],
  ])('%s', async (_, failure, expected, copies) => {
    const { rig, sent } = start([failure, words('Hello')]);
    const { reply } = await say(rig);
    expect(await reply).toEqual({ ok: false, ...expected });
    expect(rig.hud()).toEqual({ state: 'error', error: 'hudFailed', kept: copies > 0 });
    await rig.resendKept('the health poll');
    expect(sent).toHaveLength(1);
    expect(onDisk()).toBe(copies);
    await rig.resendKept('Retry on the pill', true);
    expect(rig.pasted).toHaveLength(copies);
  });

  // A service that is merely too busy, as with 429, leaves the recording to the program: the next
  // poll may send it without asking. The run is still the same, so the text is pasted and not put
  // into the window.
  it('that put the recording off lets it go by itself', async () => {
    const { rig } = start([new ApiError(429, 'too many'), words('Hello')]);
    const { reply } = await say(rig);
    expect(await reply).toEqual({ ok: false, status: 429, message: 'too many', kept: true });
    await rig.resendKept('the health poll');
    expect([rig.pasted, onDisk()]).toEqual([['Hello'], 0]);
  });

  // A 404 from the service itself would be an answer about the recording; here the last argument
  // says that something else replied. The round stops after one request instead of running the
  // other two into the same wall, and all three copies survive.
  it('of a proxy is none: nothing is deleted, and the round ends there', async () => {
    const { rig: before } = start([]);
    // From here on a dictation is kept without being sent, which puts three recordings on disk
    // without needing an answer.
    before.leave();
    for (let count = 0; count < 3; count++) await (await say(before)).reply;

    const page = new ApiError(404, '<html>Not here</html>', null, false);
    const { rig, sent } = start([page, words('Second'), words('Third'), words('First')]);
    await rig.resendKept('the health poll');
    expect([sent.length, onDisk()]).toEqual([1, 3]);
    expect(rig.hud()).toEqual({ state: 'error', error: 'hudKeptRecording', kept: true });
    await rig.resendKept('Retry on the pill', true);
    expect([onDisk(), rig.shown.last?.text]).toEqual([0, 'First']);
  });

  // Three polls over 300 seconds send nothing and offer the recording once.
  it('that left the recording to the person stands once in the next run too, and goes to the window', async () => {
    const { rig: before } = start([new ApiError(503, 'busy')]);
    await (await say(before)).reply;
    // The computer's clock is set right between the two.
    vi.setSystemTime(Date.now() - 7_200_000);
    const { rig, sent } = start([words('Hello')]);
    const offers = () => rig.pill.filter(({ error }) => error === 'hudEarlierRecording').length;
    for (let poll = 0; poll < 3; poll++) {
      await rig.resendKept('the health poll');
      await pass(100_000);
    }
    expect([sent.length, offers()]).toEqual([0, 1]);
    await rig.resendKept('Retry on the pill', true);
    expect([rig.pasted, onDisk()]).toEqual([[], 0]);
  });

  // The second dictation covers the question after half a second, before the person could act on
  // it. It has to come back once the pill is free, and go for good when Retry has got the text
  // through.
  it('that left the recording to the person is shown again after a dictation that covered it', async () => {
    const { rig } = start([new ApiError(503, 'busy'), words('Next'), words('First')]);
    await (await say(rig)).reply;
    await pass(500);
    await (await say(rig)).reply;
    await pass(10_000);
    expect(rig.hud()).toMatchObject({ state: 'error', kept: true });
    await rig.resendKept('Retry on the pill', true);
    await pass(10_000);
    expect(rig.pasted).toEqual(['Next', 'First']);
    expect(rig.hud()).toEqual({ state: 'idle' });
  });

  // The question is cut short twice: by a dictation that fails for good, and by another person
  // signing in. It returns after the first, is hidden for as long as the other account is there,
  // and returns within five seconds of the owner's coming back.
  it('that left the recording to the person is asked about again whatever cuts that short', async () => {
    const { rig } = start([new ApiError(503, 'busy'), new ApiError(422, 'too quiet')]);
    const asks = { state: 'error', kept: true };
    await (await say(rig)).reply;
    await pass(500);
    await (await say(rig)).reply;
    expect(rig.hud()).toMatchObject({ state: 'error', kept: false });
    await pass(8000);
    expect(rig.hud()).toMatchObject({ ...asks, error: 'hudEarlierRecording' });
    rig.world.email = 'bob@example.org';
    await pass(100_000);
    expect(rig.hud()).toEqual({ state: 'idle' });
    rig.world.email = 'ada@example.org';
    await pass(5000);
    expect(rig.hud()).toMatchObject(asks);
  });

  // The first dictation is refused at once, so `answer[0]` belongs to the second and `answer[1]`
  // to the third. The pill has three things to tell in turn: the third's text, the second's
  // failure, and then the question about the first.
  it('that left the recording to the person is asked about again behind a failure that was told late', async () => {
    const answer: ((answer: object) => void)[] = [];
    const later = () => new Promise((resolve) => answer.push(resolve));
    const { rig } = start([new ApiError(503, 'busy'), later(), later()]);
    await (await say(rig)).reply;
    await say(rig);
    await say(rig);
    answer[0]?.(new ApiError(422, 'too quiet'));
    await pass(0);
    answer[1]?.(words('Third'));
    await pass(5000);
    expect(rig.hud()).toMatchObject({ state: 'error', kept: false });
    await pass(8000);
    expect(rig.hud()).toMatchObject({ state: 'error', kept: true });
  });

  // With five seconds between the sentences the question must not come back, so the one offer is
  // that of the failure itself. A pointer on the pill holds it off as well, even for 100 seconds;
  // five seconds after the pointer has left, it is asked.
  it('that left the recording to the person is not asked about between two sentences, nor under a hand', async () => {
    const { rig } = start([new ApiError(503, 'busy'), words('One'), words('Two'), words('Three')]);
    const offers = () => rig.pill.filter(({ kept }) => kept).length;
    for (let sentence = 0; sentence < 4; sentence++) {
      await (await say(rig)).reply;
      await pass(5000);
    }
    expect(offers()).toBe(1);
    rig.world.isPillUnderHand = true;
    await pass(100_000);
    expect(offers()).toBe(1);
    rig.world.isPillUnderHand = false;
    await pass(5000);
    expect(offers()).toBe(2);
  });

  // The states are read in pairs, before and after a sentence. The question returns after the
  // first sentence and, left alone, does not return after the second. Retry must still find the
  // recording then.
  it('that left the recording to the person does not follow every sentence of somebody who leaves it alone', async () => {
    const { rig } = start([new ApiError(503, 'busy'), words('One'), words('Two'), words('First')]);
    await (await say(rig)).reply;
    const seen: unknown[] = [];
    for (let sentence = 0; sentence < 2; sentence++) {
      await pass(100_000);
      seen.push(rig.hud()?.state);
      await (await say(rig)).reply;
      await pass(10_000);
      seen.push(rig.hud()?.state);
    }
    expect(seen).toEqual(['idle', 'error', 'idle', 'idle']);
    await rig.resendKept('Retry on the pill', true);
    expect(rig.pasted).toEqual(['One', 'Two', 'First']);
  });

  // The older recording was put off and goes by itself at the poll; the newer waits for the
  // person. Sending the first takes the pill, and the question about the other must survive that.
  it('that left the recording to the person is shown again after an older one has gone by itself', async () => {
    const { rig } = start([new ApiError(429, 'too many'), new ApiError(503, 'busy'), words('First')]);
    for (let take = 0; take < 2; take++) {
      await (await say(rig)).reply;
      await pass(500);
    }
    await rig.resendKept('the health poll');
    await pass(10_000);
    expect([onDisk(), rig.hud()]).toMatchObject([1, { state: 'error', kept: true }]);
  });

  // The same with the order turned round: the recording that waits for the person is the older
  // one. The poll has to step over it and send the later one.
  it('that left the recording to the person is asked about once a later one has gone by itself', async () => {
    const { rig } = start([new ApiError(503, 'busy'), new ApiError(429, 'too many'), words('Second'), words('First')]);
    for (let take = 0; take < 2; take++) {
      await (await say(rig)).reply;
      await pass(500);
    }
    await rig.resendKept('the health poll');
    await pass(10_000);
    expect([rig.pasted, rig.hud()]).toMatchObject([['Second'], { state: 'error', kept: true }]);
    await rig.resendKept('Retry on the pill', true);
    expect(onDisk()).toBe(0);
  });

  // A reply can succeed as a request and still not be a dictation, as with the login page of a
  // network. It counts as not having reached the service, so the recording is tried again within
  // two seconds.
  it('a page that is not the service’s is none', async () => {
    const { rig } = start([{ detail: '<html>Welcome to the hotel</html>' }, words('Hello')]);
    const { reply } = await say(rig);
    await pass(2000);
    expect(await reply).toMatchObject({ ok: true });
  });
});

describe('a session that has run out', () => {
  // Changes the account under a running rig. The email decides whose recordings may go out, and
  // the token shows in `sent` under whose name they went.
  const signIn = (rig: Rig, name: string) =>
    Object.assign(rig.world, { token: `token of ${name}`, email: `${name}@example.org`, state: 'main' });

  // The first 401 may just mean an old session, so the copy stays. A second one after signing in
  // again is final, and the copy goes.
  it('keeps the recording for the same account, which refuses it but once', async () => {
    const expired = () => new ApiError(401, 'Sign in again.');
    const { rig, sent } = start([expired(), expired()]);
    const { reply } = await say(rig);
    expect(await reply).toEqual({ ok: false, status: 401, message: 'Session expired. Please log in again.' });
    expect(rig.world.state).toBe('auth');

    signIn(rig, 'bob');
    await rig.resendKept('the health poll');
    expect(sent).toHaveLength(1);
    // The capital letter is deliberate: "Ada" and the "ada" who spoke have to count as one person.
    signIn(rig, 'Ada');
    await rig.resendKept('the health poll');
    expect(sent[1]?.token).toBe('token of Ada');
    expect(onDisk()).toBe(0);
  });

  // Here the account is gone between speaking and handing over, so no request is made at all. The
  // recording still belongs to the person who began it and is sent when they are back.
  it('before the recording arrives loses nothing either', async () => {
    const { rig } = start([words('Hello')]);
    await speak(rig);
    Object.assign(rig.world, { token: null, email: null });
    const { reply } = await handOver(rig);
    expect(await reply).toEqual({ ok: false, status: 401, message: 'Please log in.' });
    signIn(rig, 'ada');
    await rig.resendKept('the health poll');
    expect(rig.lines.at(-1)).toMatch(/^dictation finished in .* \(ok\)/);
  });

  // The account changes while the recording waits for its second try. That try must not be made,
  // the pill must not offer the recording to the new person, and the copy stays for its owner.
  it('never sends one person’s words under another’s name', async () => {
    const { rig, sent } = start([noNetwork(), words('Hello')]);
    const { reply } = await say(rig);
    signIn(rig, 'bob');
    await pass(2000);
    expect(await reply).toMatchObject({ ok: false, kept: true });
    expect(sent).toHaveLength(1);
    expect(rig.hud()).toEqual({ state: 'idle' });
    expect(rig.forPill.keptForRetry()).toBeNull();
    expect(onDisk()).toBe(1);
  });

  // The question was already on the pill when the account changed, so it has to be taken down and
  // not merely not asked again.
  it('nor has the other one asked whether to send them', async () => {
    const { rig } = start([new ApiError(503, 'busy')]);
    await (await say(rig)).reply;
    expect(rig.hud()).toMatchObject({ state: 'error', kept: true });
    signIn(rig, 'bob');
    await pass(500);
    expect(rig.hud()).toEqual({ state: 'idle' });
  });

  // After `rec-empty` the recording counts as over, yet its sound arrives late and under another
  // account. The owner is the one who spoke, not the one signed in when it arrives.
  it('nor those that the page hands over when nobody waits for them any more', async () => {
    const { rig, sent } = start([words('Hello')]);
    await speak(rig);
    rig.requests['rec-empty'](undefined);
    signIn(rig, 'bob');
    const { reply } = await handOver(rig);
    expect(await reply).toMatchObject({ ok: false, kept: true });
    expect(sent).toEqual([]);
  });

  // The request went out under the right name, so its text is still written. The journal and the
  // last shown text belong to the other person by now and must stay untouched.
  it('nor is an answer that comes late remembered for the other one', async () => {
    let answer: (given: unknown) => void = () => {};
    const { rig } = start([new Promise((resolve) => (answer = resolve))]);
    const { reply } = await say(rig);
    signIn(rig, 'bob');
    answer(words('Hello'));
    expect(await reply).toMatchObject({ ok: true });
    expect([rig.pasted, rig.shown.last, rig.facts]).toEqual([['Hello'], null, {}]);
  });
});
