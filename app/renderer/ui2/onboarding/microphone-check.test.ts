/*
 * Drives the microphone check through fake time, with a made-up device and meter. The helper start
 * builds a check together with a world of plain values that a test changes to set the loudness,
 * the delay or the failure, and that counts what was opened and closed. A test begins a check,
 * lets it hear pictures of sound, and looks at the state it ends in.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMicrophoneCheck } from './microphone-check';

/**
 * The length of one picture: 1000 ms of hearing makes 50 calls.
 */
const FRAME_MS = 20;

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function start() {
  const world = { loud: 0, device: '', opened: 0, closed: 0, delay: 0, failure: null as Error | null };
  const check = createMicrophoneCheck({
    devices: {
      async getUserMedia() {
        // The wait comes before the failure, so both a stream and an error can arrive after the
        // check was stopped.
        await new Promise((resolve) => setTimeout(resolve, world.delay));
        if (world.failure) throw world.failure;
        world.opened += 1;
        return { getTracks: () => [{ stop: () => (world.closed += 1) }] } as unknown as MediaStream;
      },
    },
    preferredMicId: () => world.device,
    newMeter: (stream) => ({
      level: () => world.loud,
      close: () => stream.getTracks().forEach((track) => void track.stop()),
    }),
    opened: () => {},
    changed: () => {},
  });
  /** Lets time pass in pictures, as loud as told. */
  function hear(ms: number, loud: number) {
    // The clock moves before each call, as the check compares the time it is given with the time
    // it started.
    world.loud = loud;
    for (let past = 0; past < ms; past += FRAME_MS) {
      vi.advanceTimersByTime(FRAME_MS);
      check.hear(performance.now(), FRAME_MS / 1000);
    }
  }
  async function begin() {
    const pressed = check.press();
    // The fake time has to move while the press is pending, or awaiting it would never end.
    await vi.advanceTimersByTimeAsync(world.delay);
    await pressed;
  }
  return { world, check, hear, begin };
}

it.each([
  ['a second of speech and a pause', 1000, 1300, 'ok'],
  ['somebody who never pauses', 9100, 0, 'ok'],
  ['silence', 0, 5100, 'quiet'],
  ['a cough, then silence', 200, 8900, 'quiet'],
])('decides by itself: %s', async (_case, speech, silence, outcome) => {
  const { world, check, hear, begin } = start();
  await begin();
  hear(speech, 0.5);
  hear(silence, 0.05);
  expect([check.state(), check.hasPassed(), world.closed]).toEqual([outcome, outcome === 'ok', 1]);
});

it('still waits in a short pause, and believes nobody who is done at once', async () => {
  const { check, hear, begin } = start();
  await begin();
  hear(800, 0.5);
  hear(900, 0);
  expect(check.state()).toBe('listen');
  check.stop();
  await begin();
  // Half a second is enough speech, but the check has lasted under 0.6 s when the button ends it.
  hear(500, 1);
  await check.press();
  expect(check.state()).toBe('quiet');
});

it('counts from the moment the microphone is open: the system may ask first', async () => {
  const { world, check, hear, begin } = start();
  // Longer than the longest check, so counting from the press would end it at the first picture.
  world.delay = 20_000;
  await begin();
  hear(100, 0.5);
  expect(check.state()).toBe('listen');
});

it('closes a microphone that opens when nobody wants it any more, and believes no late failure', async () => {
  const { world, check } = start();
  world.delay = 500;
  check.press();
  check.stop();
  await vi.advanceTimersByTimeAsync(500);
  // The late stream is opened once and closed at once, and the state stays as the stop left it.
  expect([check.state(), world.opened, world.closed]).toEqual(['idle', 1, 1]);
  world.failure = new Error('busy');
  check.press();
  check.stop();
  await vi.advanceTimersByTimeAsync(500);
  expect(check.state()).toBe('idle');
});

it.each([
  ['NotFoundError', 'missing'],
  ['OverconstrainedError', 'missing'],
  ['NotAllowedError', 'blocked'],
])('tells a missing microphone from a closed one: %s', async (name, state) => {
  const { world, check, begin } = start();
  world.failure = Object.assign(new Error('no'), { name });
  await begin();
  expect([check.state(), check.isOpening()]).toEqual([state, false]);
});

it('says nothing good of another microphone that nobody has spoken into', async () => {
  const { check, hear, begin } = start();
  await begin();
  hear(1000, 0.5);
  hear(1300, 0);
  check.startOver();
  // The state belongs to the chosen microphone, while having passed belongs to the whole visit and
  // stays.
  expect([check.state(), check.hasPassed()]).toEqual(['idle', true]);
  await begin();
  check.stop();
  expect(check.state()).toBe('idle');
});

it('stays passed whatever a later check finds', async () => {
  const { check, hear, begin } = start();
  await begin();
  hear(1000, 0.5);
  hear(1300, 0);
  await begin();
  check.stop();
  // A check broken off returns to what was known; only one that runs to its end may replace it
  // with quiet.
  expect(check.state()).toBe('ok');
  await begin();
  hear(5100, 0);
  expect([check.state(), check.hasPassed()]).toEqual(['quiet', true]);
});
