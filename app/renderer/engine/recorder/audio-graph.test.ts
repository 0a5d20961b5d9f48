import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAudioGraph } from './audio-graph';

function fakeContext({ state = 'suspended' } = {}) {
  let awake = () => {};
  const context = {
    state,
    currentTime: 1,
    createMediaStreamSource: () => ({ disconnect: () => {} }),
    suspend: vi.fn(async () => {}),
    close: vi.fn(async () => {}),
    resume: () =>
      new Promise<void>((resolve) => {
        awake = resolve;
      }),
    /** The loudspeakers are up. */
    begin() {
      context.state = 'running';
      awake();
    },
  };
  return context as typeof context & AudioContext;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const stream = {} as MediaStream;

it('puts a new graph in the place of one that never wakes', async () => {
  const contexts = [fakeContext(), fakeContext({ state: 'running' })];
  const [stuck] = contexts;
  const graph = createAudioGraph({ newContext: () => contexts.shift() ?? fakeContext(), opened: () => {} });
  graph.attach(stream);
  expect(graph.isAwake()).toBe(false);
  await vi.advanceTimersByTimeAsync(1500);
  expect(stuck?.close).toHaveBeenCalledOnce();
  expect([graph.isAwake(), graph.source()]).toEqual([true, expect.anything()]);
});

it('sleeps on when the microphone was let go before it woke', async () => {
  const context = fakeContext();
  const graph = createAudioGraph({ newContext: () => context, opened: () => {} });
  graph.attach(stream);
  graph.detach();
  context.begin();
  await vi.advanceTimersByTimeAsync(0);
  expect(context.suspend).toHaveBeenCalledOnce();
});
