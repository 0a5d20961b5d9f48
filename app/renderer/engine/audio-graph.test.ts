import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAudioGraph } from './audio-graph';

function fakeContext(resumes: boolean, loudness = 128) {
  const analyser = {
    fftSize: 0,
    frequencyBinCount: 128,
    disconnect: () => {},
    getByteTimeDomainData: (bytes: Uint8Array) => bytes.fill(loudness),
  };
  const context = {
    state: 'suspended',
    createMediaStreamSource: () => ({ connect: () => {} }),
    createAnalyser: () => analyser,
    suspend: async () => {},
    close: vi.fn(async () => {}),
    resume: () => (resumes ? Promise.resolve() : new Promise(() => {})),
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

it('puts a new graph in the place of one that never wakes', async () => {
  const contexts = [fakeContext(false), fakeContext(true, 192)];
  const [stuck] = contexts;
  const graph = createAudioGraph({ newContext: () => contexts.shift() ?? fakeContext(true), opened: () => {} });
  const stream = {} as MediaStream;
  graph.attachAnalyser(stream);
  expect(graph.micRms()).toBe(0);
  const waking = graph.wake(stream);
  await vi.advanceTimersByTimeAsync(1500);
  await waking;
  expect(stuck?.close).toHaveBeenCalled();
  expect(graph.micRms()).toBe(0.5);
});
