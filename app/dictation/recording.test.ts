import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { callsOff } from '../calls/off-testing';
import type { ApiRequest } from '../service/api-request';
import { type Rig, type RigOptions, startDictation } from './testing';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const silence = () => new Promise<never>(() => {});

function start(given: RigOptions['given'] = {}): Rig {
  return startDictation({ apiRequest: silence, given });
}

async function record(rig: Rig, ms: number): Promise<void> {
  void rig.recording.beginRecording();
  await pass(0);
  await rig.requests['rec-live'](null);
  await pass(ms);
  rig.recording.endRecording();
}

const handOver = (rig: Rig, serial = rig.serial()) =>
  rig.requests.dictate({ audio: new Uint8Array(3000), liveSerial: serial });

describe('a press', () => {
  it('is discarded as a tap, or sent', async () => {
    const rig = start();
    await record(rig, 200);
    expect(rig.pushes()).toEqual(['rec-start', 'rec-abort']);
    expect(rig.hud()).toEqual({ state: 'idle' });

    await record(rig, 400);
    expect(rig.pushes().slice(2)).toEqual(['rec-start', 'rec-stop']);
    expect(rig.hud()).toEqual({ state: 'processing' });
  });

  it('is sent also when the computer’s clock is set back while somebody speaks', async () => {
    const rig = start();
    setTimeout(() => vi.setSystemTime(Date.now() - 700), 500);
    await record(rig, 1000);
    expect(rig.pushes()).toEqual(['rec-start', 'rec-stop']);
  });

  it.each([
    ['while the microphone is off', { muted: true }, 'notice'],
    ['while nobody is signed in', { state: 'auth' as const }, 'idle'],
  ])('records nothing %s', async (_, given, state) => {
    const rig = start(given);
    await record(rig, 1000);
    expect(rig.pushes()).toEqual([]);
    expect(rig.hud()?.state).toBe(state);
    await pass(2200);
    expect(rig.hud()?.state).toBe('idle');
  });

  it('records also while the service is away, and looks for it at once', async () => {
    const rig = start({ state: 'unreachable' });
    await record(rig, 1000);
    expect([rig.pushes(), rig.world.state]).toEqual([['rec-start', 'rec-stop'], 'main']);
  });

  it('of the toggle leads a stranger to the sign-in screen', () => {
    const rig = start({ state: 'auth' });
    rig.recording.toggleRecording();
    expect(rig.shown.window).toBe(1);
    expect(rig.recording.recordingActive()).toBe(false);
  });

  it('of the toggle ends what was begun before the session ran out', async () => {
    const rig = start();
    void rig.recording.beginRecording();
    await pass(1000);
    rig.world.state = 'auth';
    rig.recording.toggleRecording();
    expect([rig.recording.recordingActive(), rig.pushes().at(-1)]).toEqual([false, 'rec-stop']);
  });

  it('is counted from when the microphone is open, and then heard of', async () => {
    const rig = start();
    void rig.recording.beginRecording();
    await pass(3000);
    expect(rig.sounds).toEqual([]);
    rig.requests['rec-live']({ told: 1.6, opened: 1, stream: 2500 });
    expect(rig.sounds).toEqual(['start.wav']);
    expect(rig.lines.at(-1)).toBe(
      'microphone live 3000ms after the key (the window heard of it after 2 ms; microphone 2500 ms, opened;' +
        ' audio 0 ms; own ear 0 ms; recorder 0 ms)',
    );
    await pass(300);
    rig.recording.endRecording();
    // They have spoken for three seconds, and the end of it may be there.
    expect(rig.pushes().at(-1)).toBe('rec-stop');
    rig.requests['rec-live'](null);
    expect(rig.sounds).toHaveLength(1);
  });

  it('that was over before the microphone was open is not passed over in silence', async () => {
    const rig = start();
    void rig.recording.beginRecording();
    await pass(1500);
    rig.recording.endRecording();
    rig.requests['rec-empty'](undefined);
    expect(rig.hud()).toEqual({ state: 'notice', notice: 'hudReplyNothing' });
  });

  it.each([
    ['held', 'ptt'],
    ['of the toggle', null],
  ] as const)('%s that finds no microphone says why, and is over with its key', async (_, trigger) => {
    const rig = start({ trigger });
    void rig.recording.beginRecording();
    rig.requests['rec-empty']({ complaint: 'micNoDevice', mayBeginAnew: false });
    await pass(1000);
    expect([rig.hud(), rig.recording.recordingActive()]).toEqual([
      { state: 'error', error: 'micNoDevice' },
      trigger !== null,
    ]);
    rig.recording.endRecording();
    expect(rig.hud()?.state).toBe('error');
    expect(rig.pushes()).toEqual(['rec-start', 'rec-abort']);
  });

  it('in our own window keeps its text there also when that begins anew for a lost microphone', async () => {
    const renew = async () => {
      rig.world.isInFront = false;
    };
    const ports = { lostSound: { isLost: async () => true, found() {}, renew } };
    const rig = startDictation({ apiRequest: silence, given: { isInFront: true }, ports });
    void rig.recording.beginRecording();
    rig.requests['rec-empty']({ complaint: 'micNoDevice', mayBeginAnew: true });
    await pass(100);
    expect(rig.pushed.map(({ payload }) => payload)).toMatchObject([{ inWindow: true }, { inWindow: true }]);
  });

  it('does not count from the microphone of a tap before it', async () => {
    const rig = start();
    void rig.recording.beginRecording();
    const tap = rig.serial();
    rig.recording.endRecording();
    void rig.recording.beginRecording();
    rig.requests['rec-live']({ serial: tap });
    expect(rig.sounds).toEqual([]);
    rig.requests['rec-live']({ serial: rig.serial() });
    expect(rig.sounds).toEqual(['start.wav']);
  });

  it('that lasts ten minutes is sent', async () => {
    const rig = start();
    void rig.recording.beginRecording();
    await pass(600_000);
    expect(rig.recording.recordingActive()).toBe(false);
    expect(rig.pushes()).toEqual(['rec-start', 'rec-stop']);
  });
});

describe('while the screen is locked', () => {
  it.each(['told', 'silent'] as const)('nothing is recorded (%s)', async (lock) => {
    const rig = start({ lock });
    void rig.recording.beginRecording();
    await pass(1);
    expect([rig.recording.recordingActive(), rig.hud()?.state]).toEqual([false, 'idle']);
    expect(rig.pushes()).toEqual(lock === 'told' ? [] : ['rec-start', 'rec-abort']);
  });

  it.each(['told', 'silent'])('what was being said then is over, and written (%s)', async (lock) => {
    const rig = start();
    void rig.recording.beginRecording();
    await pass(1000);
    if (lock === 'told') rig.locks();
    else rig.world.lock = 'silent';
    rig.recording.watch();
    await pass(0);
    expect([rig.recording.recordingActive(), rig.pushes().at(-1)]).toEqual([false, 'rec-stop']);
  });
});

describe('the Return key', () => {
  it('ends a recording, and is the person’s own again after each one', async () => {
    const rig = start();
    for (const end of ['Return', 'tap', 'cancel']) {
      void rig.recording.beginRecording();
      await pass(10);
      expect(rig.keys.has('Return')).toBe(true);
      if (end === 'cancel') rig.recording.abortRecordingIfActive();
      else if (end === 'tap') rig.recording.endRecording();
      else {
        await pass(1000);
        rig.keys.get('Return')?.();
        expect(rig.pushes().at(-1)).toBe('rec-stop');
      }
      expect(rig.recording.recordingActive()).toBe(false);
      expect(rig.keys.size).toBe(0);
    }
  });
});

describe('without a page to record with', () => {
  it.each(['none', 'dead'] as const)(
    '(%s) it is brought up, and the recording begins when it is there',
    async (page) => {
      const rig = start({ page });
      // Pressed, let go and pressed again: both wait for the same page.
      void rig.recording.beginRecording();
      rig.recording.endRecording();
      expect(rig.hud()).toEqual({ state: 'idle' });
      void rig.recording.beginRecording();
      await pass(2000);
      expect(rig.world.page).toBe('loading');
      rig.world.page = 'ready';
      rig.emit('page-loaded');
      await pass(300);
      expect(rig.pushes()).toEqual(['rec-start']);
      rig.recording.endRecording();
      expect(rig.pushes().at(-1)).toBe('rec-abort');
    },
  );

  it('it gives up after four seconds', async () => {
    const rig = start({ page: 'none' });
    void rig.recording.beginRecording();
    await pass(4000);
    expect(rig.recording.recordingActive()).toBe(false);
    expect(rig.hud()).toEqual({ state: 'error', error: 'hudFailed' });
    await pass(2600);
    expect(rig.hud()).toEqual({ state: 'idle' });
  });
});

describe('after the key-up', () => {
  it('a page that hands nothing over is asked again, then given up', async () => {
    const rig = start();
    await record(rig, 180_000);
    await pass(34_999);
    expect(rig.pushes().at(-1)).toBe('rec-stop');
    await pass(1);
    expect(rig.pushes().at(-1)).toBe('rec-rescue');
    await pass(10_000);
    expect(rig.hud()).toMatchObject({ state: 'error', error: 'hudFailed' });

    // Late, it is written all the same.
    void handOver(rig);
    expect(rig.lines.at(-1)).toMatch(/^recording handed over/);
    expect(rig.hud()).toEqual({ state: 'processing' });
  });

  it('a page that hangs through two recordings is held to neither', async () => {
    const rig = start();
    await record(rig, 1000);
    await record(rig, 1000);
    await pass(30_100);
    expect(rig.hud()).toMatchObject({ state: 'error' });
    expect(rig.recording.pageHoldsSpeech()).toBe(false);
  });

  it('a tap in between does not end the wait for it', async () => {
    const rig = start();
    await record(rig, 1000);
    await record(rig, 100);
    await pass(20_100);
    expect(rig.pushes().at(-1)).toBe('rec-rescue');
  });

  it('nothing to hand over means rest', async () => {
    const rig = start();
    await record(rig, 1000);
    rig.requests['rec-empty'](undefined);
    expect(rig.hud()).toEqual({ state: 'idle' });
    expect(rig.processingStartedAt()).toBe(0);
    await pass(60_000);
    expect(rig.pushes()).not.toContain('rec-rescue');
  });

  it('an earlier take that comes to nothing leaves the pill to the one being recorded', async () => {
    const rig = start();
    await record(rig, 1000);
    void rig.recording.beginRecording();
    await pass(0);
    rig.requests['rec-empty'](undefined);
    expect(rig.hud()).toEqual({ state: 'recording' });
  });

  it('a tap does not hide that an earlier dictation is still awaited', async () => {
    const rig = start();
    await record(rig, 1000);
    void handOver(rig);
    await record(rig, 100);
    expect(rig.hud()).toEqual({ state: 'processing' });
  });

  it('a page that dies takes only what it had not handed over', async () => {
    const rig = start();
    await record(rig, 1000);
    expect(rig.recording.pageHoldsSpeech()).toBe(true);
    void handOver(rig);
    expect(rig.recording.pageHoldsSpeech()).toBe(false);
    rig.recording.pageDied();
    expect(rig.hud()).toEqual({ state: 'processing' });

    await record(rig, 1000);
    rig.recording.pageDied();
    expect(rig.hud()).toMatchObject({ state: 'error' });
    expect(rig.recording.pageHoldsSpeech()).toBe(false);
  });
});

it('the pill tells of a reply into a call until that is said, whatever becomes of an older dictation', async () => {
  const ends: (() => void)[] = [];
  let isReplying = false;
  const reply = {
    ...callsOff,
    callsReplyOn: () => isReplying,
    replyRec: () => isReplying,
    replyEnd: () => new Promise<void>((end) => ends.push(end)),
  };
  const fail: (() => void)[] = [];
  const rig = startDictation({
    apiRequest: () => new Promise((_, reject) => fail.push(() => reject(new Error('refused')))),
    ports: { reply },
  });
  await record(rig, 1000);
  void handOver(rig);
  await pass(0);
  isReplying = true;
  await record(rig, 1000);
  rig.pill.push({ state: 'notice', notice: '→ Ja.' });
  for (const end of fail) end();
  await pass(1000);
  expect(rig.hud()).toEqual({ state: 'notice', notice: '→ Ja.' });
  for (const end of ends) end();
  await pass(0);
  expect(rig.hud()?.state).toBe('idle');
  await pass(1000);
  expect(rig.hud()?.state).toBe('error');
});

it('sends what a page had streamed before it died, as private as it was', async () => {
  const sent: unknown[] = [];
  const apiRequest: ApiRequest = async (_base, _method, url, { form } = {}) => {
    if (url !== '/v1/dictate') return {};
    const audio = form?.get('audio');
    sent.push([form?.get('private'), audio instanceof Blob ? await audio.text() : audio]);
    return { id: 'h1', final_text: 'What was said.' };
  };
  const rig = startDictation({ apiRequest });
  void rig.recording.beginRecording();
  await pass(0);
  const serial = rig.serial();
  await rig.requests['live-start']({ serial, private: true });
  await rig.requests['rec-live'](null);
  for (const text of ['What was ', 'said.']) rig.oneWays['live-chunk']({ serial, audio: Buffer.from(text) });
  await pass(1000);
  rig.pageDied();
  expect(rig.hud()).toEqual({ state: 'idle' });
  await rig.resendKept('the health poll');
  expect(sent).toEqual([['true', 'What was said.']]);
  expect(rig.pushed.at(-1)).toEqual({ push: 'recovered', payload: { count: 0, text: 'What was said.' } });
});

it('is not ended by the line breaks of a text that the program types', async () => {
  const rig = start();
  void rig.recording.beginRecording();
  await pass(0);
  expect([...rig.keys.keys()]).toEqual(['Return']);
  await rig.recording.pastEnter(async () => expect(rig.keys.size).toBe(0));
  expect([...rig.keys.keys()]).toEqual(['Return']);
});

it('tells when the Control keys let go of a recording', async () => {
  const rig = start();
  void rig.recording.beginRecording();
  expect(rig.recording.heldRecording()).toBeNull();
  rig.world.trigger = 'ptt';
  const over = vi.fn();
  void rig.recording.heldRecording()?.then(over);
  await pass(5000);
  expect(over).not.toHaveBeenCalled();
  rig.recording.endRecording();
  await pass(0);
  expect(over).toHaveBeenCalled();
});
