import { afterEach, expect, it, vi } from 'vitest';
import type { Synth } from '../sound/pacing';
import { createDubbing, type DubbingPorts } from './dubbing';

afterEach(() => vi.unstubAllEnvs());

const spoken = { samples: new Float32Array(), sampleRate: 16_000 };

function start(given: Partial<DubbingPorts> = {}) {
  const stop = vi.fn();
  const createQueue = vi.fn<DubbingPorts['createQueue']>(() => ({ line() {}, stop, behind: () => 0 }));
  const dubbing = createDubbing({
    logger: { info() {} },
    settings: () => ({ callsDub: true }),
    callsTarget: () => 'de',
    callIsOn: () => true,
    cloudWanted: () => false,
    cloudActive: () => false,
    voiceStatusFor: (lang) => ({ has: true, lang, installed: true, espeak: true }),
    cloudSynth: async () => spoken,
    localSynth: async () => spoken,
    createQueue,
    play() {},
    ...given,
  });
  return { ...dubbing, createQueue, stop };
}

const noVoice = (lang: string) => ({ has: true, lang, installed: false, espeak: true });

it.each<[why: string, given: Partial<DubbingPorts>, wanted: boolean]>([
  ['with a voice on this computer', {}, true],
  ['without a voice', { voiceStatusFor: noVoice }, false],
  ['with the service’s voice', { voiceStatusFor: noVoice, cloudWanted: () => true }, true],
  ['switched off', { settings: () => ({ callsDub: false }) }, false],
  ['shown as spoken', { callsTarget: () => '' }, false],
  ['without a call', { callIsOn: () => false }, false],
])('a translation is read aloud only when it can be: %s', (_, given, wanted) => {
  expect(start(given).dubWanted()).toBe(wanted);
});

it('never takes the real sound’s way in a check with its own sound', () => {
  vi.stubEnv('MURVO_CALLS_DEVICE', 'null');
  expect(start().dubWanted()).toBe(false);
  vi.stubEnv('MURVO_CALLS_ROUTE_REAL', '1');
  expect(start().dubWanted()).toBe(true);
});

it('chooses the voice line by line', async () => {
  const said: string[] = [];
  const voice =
    (name: string): Synth =>
    async (text) => {
      said.push(`${name}: ${text}`);
      return spoken;
    };
  let cloud = true;
  const dubbing = start({ cloudActive: () => cloud, cloudSynth: voice('cloud'), localSynth: voice('local') });
  expect(dubbing.dubber()).toBe(dubbing.dubber());
  const synth = dubbing.createQueue.mock.calls[0]?.[0].synth;
  await synth?.('one', 'de', {});
  cloud = false;
  await synth?.('two', 'de', {});
  expect(said).toEqual(['cloud: one', 'local: two']);
});

it('stops reading and lets go of the player, also of a dead one', () => {
  const { dubber, dubStop, setPlayer, player, stop } = start();
  dubStop();
  dubber();
  const kill = vi.fn(() => {
    throw new Error('no such process');
  });
  setPlayer({ proc: { stdin: null, kill }, rate: 1, device: '', dead: true });
  dubStop();
  dubStop();
  expect(kill).toHaveBeenCalledExactlyOnceWith('SIGTERM');
  expect([player(), stop.mock.calls.length]).toEqual([null, 2]);
});
