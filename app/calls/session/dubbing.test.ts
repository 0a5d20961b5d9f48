import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SoundServer } from '../../platform/sound-server';
import { DEFAULT_SETTINGS, type Settings } from '../../shared/settings';
import { createDubbing, type DubbingPorts } from './dubbing';
import type { CloudClient } from './parts';
import type { CallRun } from './run';
import { modelsOf } from './testing';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

interface Given {
  settings?: Partial<Settings>;
  voices?: string[];
  target?: string;
  isInCall?: boolean;
  cloud?: boolean;
  voice?: CloudClient['voice'];
}

/** On a computer whose sound server is away. */
function start({ settings, voices = ['de'], target = 'de', isInCall = true, cloud = false, voice }: Given = {}) {
  const follow = vi.fn(async () => {
    throw new Error('no answer');
  });
  const { models } = modelsOf({
    installed: [],
    loadedTier: null,
    freeVram: null,
    hear: async () => ({ text: '' }),
    translate: async () => null,
    voices,
  });
  const warnings: string[] = [];
  const dubbing = createDubbing({
    logger: { info() {}, warn: (line) => warnings.push(String(line)), error: expect.fail },
    isLinux: true,
    userData: '',
    sound: { follow } as unknown as SoundServer,
    settings: { current: () => ({ ...DEFAULT_SETTINGS, callsDub: true, ...settings }) } as DubbingPorts['settings'],
    models,
    current: () => (isInCall ? ({} as CallRun) : null),
    callsTarget: () => target,
    pushState() {},
    renewPill() {},
    cloud: { cloudWanted: () => cloud, cloudActive: () => cloud, client: () => ({ voice }) as CloudClient },
  });
  return { dubbing, warnings };
}

it.each<[why: string, given: Given, tries: number]>([
  ['with a voice on this computer', {}, 1],
  ['without a voice', { voices: ['fr'] }, 0],
  ['with the service’s voice', { voices: [], cloud: true }, 1],
  ['switched off', { settings: { callsDub: false } }, 0],
  ['shown as spoken', { target: '' }, 0],
  ['without a call', { isInCall: false }, 0],
])('takes the sound’s way only for a translation that can be read aloud: %s', async (_, given, tries) => {
  const { dubbing, warnings } = start(given);
  dubbing.applyDub();
  await vi.advanceTimersByTimeAsync(0);
  expect(warnings).toHaveLength(tries);
});

it('never takes the real sound’s way in a check with its own sound', async () => {
  vi.stubEnv('MURVO_CALLS_DEVICE', 'null');
  const { dubbing, warnings } = start();
  dubbing.applyDub();
  await vi.advanceTimersByTimeAsync(0);
  expect(warnings).toEqual([]);
});

it('tries again for a while when the sound server is not there yet', async () => {
  const { dubbing, warnings } = start();
  dubbing.applyDub();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(warnings).toHaveLength(7);
  expect(warnings[0]).toBe("calls: the voice could not take the sound's way (no answer)");
  dubbing.begin();
  dubbing.applyDub();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(warnings).toHaveLength(14);
});

it('lets this computer’s voice stand in for the service’s, but never says a beginning twice', async () => {
  const failing = (soundFirst: boolean): CloudClient['voice'] =>
    vi.fn(async (_, __, { onChunk }) => {
      if (soundFirst) onChunk?.(new Float32Array(9), 9);
      throw new Error('cut off');
    });
  const options = { onChunk() {} };
  const { dubbing } = start({ voice: failing(false) });
  expect((await dubbing.cloudSynth('Ja', 'de', options)).samples.length).toBeGreaterThan(0);
  await expect(dubbing.cloudSynth('Oui', 'fr', options)).rejects.toThrow('cut off');
  await expect(start({ voice: failing(true) }).dubbing.cloudSynth('Ja', 'de', options)).rejects.toThrow('cut off');
});
