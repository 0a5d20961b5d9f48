import { afterEach, expect, it, vi } from 'vitest';
import { listenTo } from './sound';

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
