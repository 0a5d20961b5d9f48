import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PublicSettings } from '../../../shared/settings';
import { createSampler } from './sampler';
import { createSamples } from './samples';

describe('the sampler', () => {
  it('gives one sample for every three at 48 kHz, in frames of a tenth of a second', () => {
    const frames: Float32Array[] = [];
    const sampler = createSampler(48_000, (frame) => frames.push(frame));
    const second = Float32Array.from({ length: 48_000 }, (_, index) => (Math.floor(index / 3) % 100) / 100);
    for (let at = 0; at < 14_400; at += 128) sampler.take(second.subarray(at, Math.min(at + 128, 14_400)));
    expect(frames.map(({ length }) => length)).toEqual([1600, 1600, 1600]);
    expect(frames[1]?.[42]).toBeCloseTo(0.42);
  });

  it('keeps time at 44.1 kHz and hands over what is left', () => {
    let samples = 0;
    const sampler = createSampler(44_100, (frame) => {
      samples += frame.length;
    });
    sampler.take(new Float32Array(44_100 * 2 + 44));
    sampler.flush();
    expect(samples).toBe(32_015);
  });
});

const stream = {} as MediaStream;

function createRig(answer: Promise<{ ok: boolean }>, settings: Partial<PublicSettings> = {}, spoken = 'auto') {
  const calls: string[] = [];
  let hear = (_samples: Float32Array, _rate: number) => {};
  const samples = createSamples({
    api: {
      localStart: () => answer as Promise<{ ok: true }>,
      localChunk: (_serial, pcm) => void calls.push(`frame ${(pcm as Float32Array)[0]}`),
      localCancel: async (serial) => {
        calls.push(`cancel ${serial}`);
        return { ok: true };
      },
    },
    hearAll(_, heard) {
      hear = heard;
      return async () => {};
    },
    settings: () => settings,
    spokenLanguage: () => spoken,
  });
  return { samples, calls, frame: (value: number) => hear(new Float32Array(1600).fill(value), 16_000) };
}

describe('the live samples', () => {
  beforeEach(() => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
  });
  afterEach(() => {
    vi.restoreAllMocks();
  });

  it('wait for the take to be opened and then go out in order', async () => {
    let open = (_answer: { ok: boolean }) => {};
    const { samples, calls, frame } = createRig(
      new Promise((resolve) => {
        open = resolve;
      }),
    );
    const feed = samples.startLocalPcm(7, stream);
    frame(1);
    frame(2);
    expect(calls).toEqual([]);
    open({ ok: true });
    const ended = feed?.end();
    await Promise.resolve();
    frame(3);
    await ended;
    expect(calls).toEqual(['frame 1', 'frame 2', 'frame 3']);
    expect(feed?.count()).toBe(3);
  });

  it('count for nothing when the take could not be opened, and are called off when it is thrown away', async () => {
    const refused = createRig(Promise.resolve({ ok: false }));
    const feed = refused.samples.startLocalPcm(7, stream);
    refused.frame(1);
    await feed?.end();
    expect(feed?.count()).toBe(0);

    const dropped = createRig(Promise.resolve({ ok: true }));
    dropped.samples.startLocalPcm(8, stream)?.drop();
    dropped.frame(1);
    await vi.waitFor(() => expect(dropped.calls).toEqual(['cancel 8']));
  });
});

it.each([
  ['heard here', { listenOn: 'local' }, 'ru-RU', { installed: true, languages: ['en', 'ru'] }, true],
  ['a language the model does not write', { listenOn: 'local' }, 'hy', { installed: true, languages: ['en'] }, false],
  ['a model for every language', { listenOn: 'local' }, 'hy', { installed: true }, true],
  ['a model that is not here', { listenOn: 'local' }, 'auto', { installed: false }, false],
  ['the service chosen', { listenOn: 'cloud' }, 'auto', { installed: true }, false],
])('hearsLocally: %s', (_case, settings, spoken, fast, expected) => {
  const { samples } = createRig(Promise.resolve({ ok: true }), settings, spoken);
  samples.setLocalEar({ models: { fast } });
  expect(samples.hearsLocally()).toBe(expected);
});
