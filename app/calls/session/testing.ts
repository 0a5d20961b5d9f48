import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, vi } from 'vitest';
import type { Recognition, Translation } from '../../models';
import { modelsOff } from '../../models/off-testing';
import type { SoundProgramOptions, SoundServer } from '../../platform/sound-server';
import type { RequestOptions } from '../../service/api-request';
import type { MainPushes } from '../../shared/channels';
import type { ModelTier } from '../../shared/models';
import type { PillState } from '../../shared/pill';
import { DEFAULT_SETTINGS, type Settings } from '../../shared/settings';
import { RATE } from '../../shared/sound';
import { createCalls } from '../create-calls';

/** What a computer has, and what its models make of each piece. */
export interface World {
  settings: Partial<Settings>;
  installed: readonly ModelTier[];
  loadedTier: ModelTier | null;
  freeVram: number | null;
  hear(samples: Float32Array, options: Recognition): Promise<{ text: string; lang?: string }>;
  translate(text: string, from: string, to: string, draft: boolean): Promise<Partial<Translation> | null>;
  isLinux: boolean;
  isRecording: boolean;
  /** What the service answers; null: nobody is signed in. */
  service: ((path: string, asked: RequestOptions) => Promise<unknown>) | null;
  owner: string | null;
  /** The languages that have a voice. What it says lasts two seconds. */
  voices: readonly string[];
  /** Else one that only brings what `play` plays. */
  sound?: SoundServer;
}

export function modelsOf(
  world: Pick<World, 'installed' | 'loadedTier' | 'freeVram' | 'hear' | 'translate'> & Partial<Pick<World, 'voices'>>,
) {
  const { voices = [] } = world;
  const warmed: string[] = [];
  const off = modelsOff.ear().status();
  const models = Object.fromEntries(
    Object.entries(off.models).map(([tier, model]) => [
      tier,
      { ...model, installed: world.installed.includes(tier as ModelTier) },
    ]),
  ) as typeof off.models;
  let working = 0;
  return {
    warmed,
    models: {
      ...modelsOff,
      freeVram: () => world.freeVram,
      ear: () => ({
        ...modelsOff.ear(),
        status: () => ({ ...off, models, loadedTier: world.loadedTier }),
        warm: (tier: string, options?: { lane: 'calls' }) => warmed.push(options ? `${tier} (${options.lane})` : tier),
        async recognize(samples: Float32Array, options: Recognition) {
          const tier = options.tier as ModelTier;
          return { ...(await world.hear(samples, options)), ms: 1, seconds: samples.length / RATE, tier };
        },
      }),
      translator: () => ({
        ...modelsOff.translator(),
        status: () => ({ ...modelsOff.translator().status(), installed: world.installed.includes('translate') }),
        warm: async () => warmed.push('translator'),
        idle: () => working === 0,
        async translate(text: string, from: string, to: string, { draft = false } = {}) {
          working += 1;
          const answer = await world.translate(text, from, to, draft).finally(() => {
            working -= 1;
          });
          return answer && { text, src: 'de', tgt: to, ms: 1, ...answer };
        },
      }),
      voice: () => ({
        ...modelsOff.voice(),
        langOf: (lang: string) => lang,
        status: () => ({ espeak: true, voices: Object.fromEntries(voices.map((id) => [id, voiceOf(id)])) }),
        installed: (lang: string) => voices.includes(lang),
        espeakOk: () => true,
        synth: async () => ({ samples: tone(VOICE_HZ, 2), sampleRate: RATE, ms: 1 }),
      }),
    },
  };
}

const voiceOf = (id: string) => ({ id, installed: true, bytes: 1, downloading: null, error: null });

export const VOICE_HZ = 1000;

export const tone = (hertz: number, seconds: number): Float32Array =>
  Float32Array.from({ length: seconds * RATE }, (_, at) => Math.sin((2 * Math.PI * hertz * at) / RATE) / 2);

/** The calls of a program, on a computer that plays what the test says. */
export function startCalls(given: Partial<World> = {}) {
  const world: World = {
    settings: {},
    installed: ['fast'],
    loadedTier: null,
    freeVram: null,
    hear: async () => ({ text: 'Hello there.' }),
    translate: async (text) => ({ text: `[${text}]` }),
    isLinux: true,
    isRecording: false,
    service: null,
    owner: 'ada',
    voices: [],
    ...given,
  };
  const token = () => (world.service && world.owner ? 'token' : null);
  const settings: Settings = { ...DEFAULT_SETTINGS, uiLanguage: 'en-GB', ...world.settings };
  const { models, warmed } = modelsOf(world);
  const sent: [push: string, payload: unknown][] = [];
  const frames: unknown[] = [];
  const logged: string[] = [];
  const recorders: (SoundProgramOptions & { isRunning: boolean })[] = [];
  const pill: [state: PillState, extra: unknown][] = [];
  let hud: PillState = 'idle';

  const calls = createCalls({
    logger: {
      info: (line) => logged.push(String(line)),
      warn: (line) => logged.push(String(line)),
      error: expect.fail,
    },
    isLinux: world.isLinux,
    userData: mkdtempSync(path.join(tmpdir(), 'calls-')),
    hosts: '',
    detectorModel: '',
    sound:
      world.sound ??
      ({
        watch: () => () => {},
        defaultSink: async () => 'speakers',
        start(_: string, __: readonly string[], options: SoundProgramOptions = {}) {
          const recorder = { ...options, isRunning: true };
          recorders.push(recorder);
          const stop = () => {
            recorder.isRunning = false;
          };
          return { isAlive: () => recorder.isRunning, write() {}, finish: stop, stop };
        },
      } as unknown as SoundServer),
    settings: {
      current: () => settings,
      saveSettings: (changes) => Object.assign(settings, changes),
    },
    session: { token, owner: () => world.owner },
    deviceIdentity: { current: () => undefined },
    apiRequest: async (_, __, path, options = {}) => world.service?.(path, options),
    apiClient: { noteCreate: async (_, __, json) => world.service?.('/v1/notes', { json }) },
    accountCall: async (work, refused) => {
      const current = token();
      return current ? work('', current).catch(refused) : refused(null);
    },
    t: (key) => key,
    models,
    terms: () => ['Ada'],
    recordingActive: () => world.isRecording,
    endRecording() {},
    isWriting: () => false,
    silenceAgents() {},
    ownProcesses: () => [],
    pill: {
      push: (name, payload) => name === 'hud-sub' && frames.push(payload),
      sendHud(state, extra) {
        pill.push([state, extra]);
        hud = state === 'idle' && calls.callsOnScreen() ? 'calls' : state;
      },
      hudLastState: () => hud,
    },
    send: (push, payload) => sent.push([push, structuredClone(payload)]),
  });

  async function play(seconds: number, level: number): Promise<void> {
    // The recorder starts once the output is known.
    await vi.advanceTimersByTimeAsync(0);
    const recorder = recorders.findLast(({ isRunning }) => isRunning);
    for (let at = 0; at < seconds * RATE; at += 960) {
      const samples = Float32Array.from({ length: 960 }, (_, index) => (index % 2 ? level : -level));
      recorder?.heard?.(Buffer.from(samples.buffer));
      await vi.advanceTimersByTimeAsync(60);
    }
  }

  return {
    calls,
    world,
    settings,
    warmed,
    logged,
    frames,
    recorders,
    hud: () => hud,
    pill,
    /** What the window was told. */
    told: <Push extends keyof MainPushes>(push: Push) =>
      sent.filter(([name]) => name === push).map(([, payload]) => payload as MainPushes[Push]),
    /** Somebody speaks, and pauses. */
    async say(seconds = 1, pause = 0.6): Promise<void> {
      await play(seconds, 0.2);
      await play(pause, 0);
    },
  };
}
