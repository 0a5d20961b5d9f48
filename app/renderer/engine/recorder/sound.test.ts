import { afterEach, expect, it, vi } from 'vitest';
import { hearAll, listenTo } from './sound';

afterEach(() => vi.unstubAllGlobals());

it.for([
  ['ends', (microphone: ReadableStreamDefaultController) => microphone.close()],
  ['fails', (microphone: ReadableStreamDefaultController) => microphone.error(new Error('gone'))],
] as const)('is silent once the microphone %s, however loud the last sound was', async ([, goes]) => {
  let microphone: ReadableStreamDefaultController | undefined;
  const readable = new ReadableStream({
    start(controller) {
      microphone = controller;
    },
  });
  vi.stubGlobal(
    'MediaStreamTrackProcessor',
    class {
      readable = readable;
    },
  );
  const sound = listenTo({ getAudioTracks: () => [{}] } as unknown as MediaStream);
  expect(sound.latest()).toBeNull();
  const copyTo = (samples: Float32Array) => samples.fill(0.5);
  microphone?.enqueue({ numberOfFrames: 2, numberOfChannels: 2, copyTo, close() {} });
  await vi.waitFor(() => expect(sound.latest()).toEqual(new Float32Array([0.5, 0.5])));
  if (microphone) goes(microphone);
  await vi.waitFor(() => expect(sound.latest()).toBeNull());
});

it('tells all that was heard until the end, also what had to wait for a busy page', async () => {
  vi.useFakeTimers();
  const started = performance.now();
  /** A hundredth of a second a piece; the page gets them when it asks. */
  let next = 0;
  const cancelled = vi.fn();
  const readable = new ReadableStream({
    async pull(controller) {
      const wait = started + (next + 1) * 10 - performance.now();
      if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
      const value = next++;
      const copyTo = (samples: Float32Array) => samples.fill(value);
      controller.enqueue({ numberOfFrames: 480, numberOfChannels: 1, sampleRate: 48_000, copyTo, close() {} });
    },
    cancel: cancelled,
  });
  vi.stubGlobal(
    'MediaStreamTrackProcessor',
    class {
      readable = readable;
    },
  );
  const heard: (number | undefined)[] = [];
  const end = hearAll({ getAudioTracks: () => [{}] } as unknown as MediaStream, (samples) => heard.push(samples[0]));
  await vi.advanceTimersByTimeAsync(100);
  const ended = end();
  await vi.advanceTimersByTimeAsync(20);
  await ended;
  expect(heard.slice(0, 10)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
  expect(heard.length).toBeLessThan(13);
  expect(cancelled).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
