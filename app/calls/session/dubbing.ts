import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import { once } from '../../core/once';
import type { SoundProgram } from '../../platform/sound-server';
import type { CallVoiceStatus } from '../../shared/calls';
import { propertyOf } from '../routing/devices';
import { memoryFile } from '../routing/memory';
import { createRoute } from '../routing/route';
import { createPacing, type Synth } from '../sound/pacing';
import type { CallsCore } from './core';
import type { CloudWay, VoicedTranslation } from './parts';
import { createSwitch } from './switch';
import { loudestOf, startVoicePlayer, toPcm } from './voice-player';

export interface DubbingPorts
  extends Pick<
    CallsCore,
    | 'logger'
    | 'isLinux'
    | 'userData'
    | 'sound'
    | 'settings'
    | 'models'
    | 'current'
    | 'callsTarget'
    | 'pushState'
    | 'renewPill'
  > {
  cloud: Pick<CloudWay, 'cloudWanted' | 'cloudActive' | 'client'>;
}

export interface Dubbing extends VoicedTranslation {
  /** Seconds of voice that are still to be heard. */
  behind(): number;
  /** What the person listens to while the sound takes its way through Murvo; else empty. */
  realOutput(): string;
  /** The service's voice; this computer's when that one fails. */
  cloudSynth: Synth;
}

const USUAL_DUCK = 0.5;
/** A clause is nearly as loud as it may be, next to the loudest one lately. */
const LOUDNESS = 0.92;
const PEAK_FALLS = 0.98;
const LEAST_PEAK = 0.05;
const MOST_GAIN = 3;

/** Its output and the streams that may be moved are a check's own: the person's sound stays as it is. */
function apartFor(real: string | undefined) {
  if (!real) return undefined;
  const moves = (stream: Parameters<typeof propertyOf>[0]) =>
    propertyOf(stream, 'media.name').startsWith('MurvoCallsE2E');
  return { name: 'murvo_call_e2e', real, moves };
}

/** The translation of a call, read aloud over its own sound, which is turned down meanwhile. */
export function createDubbing(ports: DubbingPorts): Dubbing {
  const { logger, sound, settings, current, callsTarget, cloud } = ports;
  const file = memoryFile(ports.userData, 'sink');
  const route = createRoute({ sound, log: logger.info, file }, apartFor(process.env.MURVO_CALLS_ROUTE_REAL));
  let player: { program: SoundProgram; rate: number; device: string } | null = null;
  let peak = 0.3;

  const voice = once(() => {
    const made = ports.models.voice();
    // A call may have waited for the voice that has just come down.
    made.onChange(() => {
      ports.pushState();
      applyDub();
    });
    return made;
  });

  function voiceStatusFor(lang: string): CallVoiceStatus {
    try {
      const known = voice().langOf(lang);
      const status = voice().status().voices[known];
      if (!status) return { has: false, lang };
      const { installed, downloading, error, bytes } = status;
      return { has: true, lang: known, installed, downloading, error, bytes, espeak: voice().espeakOk(known) };
    } catch (failure) {
      return { has: false, lang, error: reasonOf(failure) };
    }
  }

  function dubWanted(): boolean {
    const { MURVO_CALLS_DEVICE: source, MURVO_CALLS_ROUTE_REAL: output } = process.env;
    // A check with sound of its own must not take the real sound's way.
    if (source && !output) return false;
    const target = callsTarget();
    if (!settings.current().callsDub || !target || !current()) return false;
    if (cloud.cloudWanted()) return true;
    const { installed, espeak } = voiceStatusFor(target);
    return installed === true && espeak === true;
  }

  function duckLevel(): number {
    const level = Number(settings.current().callsDuck);
    return level > 0 ? Math.min(1, level) : USUAL_DUCK;
  }

  function play(samples: Float32Array, rate: number): void {
    if (!route.on()) return;
    peak = Math.max(peak * PEAK_FALLS, loudestOf(samples));
    const device = route.real();
    if (!player?.program.isAlive() || player.rate !== rate || player.device !== device) {
      player?.program.stop();
      const place = { device, rate, name: 'the translation read aloud' };
      player = { program: startVoicePlayer(sound, place), rate, device };
    }
    const gain = Math.min(MOST_GAIN, LOUDNESS / Math.max(LEAST_PEAK, peak));
    player.program.write(toPcm(samples, gain * route.voiceLevel()));
  }

  const cloudSynth: Synth = async (text, lang, options) => {
    let isHeard = false;
    const onChunk: typeof options.onChunk = (...chunk) => {
      isHeard = true;
      options.onChunk?.(...chunk);
    };
    try {
      return await cloud.client().voice(text, lang, { ...options, ...(options.onChunk && { onChunk }) });
    } catch (failure) {
      // Nobody wants to hear its beginning twice.
      if (isHeard || !voice().installed(lang)) throw failure;
      return voice().synth(text, lang, options);
    }
  };

  const reader = createPacing({
    // Decided line by line: the service may drop out in the middle of a call.
    synth: (...line) => (cloud.cloudActive() ? cloudSynth : voice().synth)(...line),
    play,
    log: logger.info,
  });

  function dubStop(): void {
    reader.stop();
    player?.program.stop();
    player = null;
  }

  const way = createSwitch({
    isWanted: dubWanted,
    isOn: route.on,
    async start() {
      await route.start();
      quietly(() => route.duck(duckLevel()));
      voice().warm(callsTarget());
      logger.info(`calls: the translation is read aloud now (${callsTarget()})`);
    },
    async stop() {
      current()?.capture.setDevice(process.env.MURVO_CALLS_DEVICE ?? '');
      dubStop();
      await route.stop();
      logger.info('calls: the translation is not read aloud any more');
    },
    failed: (reason) => logger.warn(`calls: the voice could not take the sound's way (${reason})`),
    settled() {
      // Also in a call that found the way still open from the last one.
      if (route.on()) current()?.capture.setDevice(route.monitor());
      ports.pushState();
      ports.renewPill();
    },
  });

  function applyDub(): void {
    if (ports.isLinux) void way.apply();
  }

  return {
    begin: way.begin,
    applyDub,
    voiceStatusFor,
    cloudSynth,
    behind: reader.behind,
    dubOn: route.on,
    callLoudness: () => (route.on() ? route.voiceLevel() : 1),
    realOutput: () => (route.on() ? route.real() : ''),

    dubSay(text, lang, srcS, endS) {
      if (!route.on()) return;
      const heardS = current()?.capture.state().seconds;
      const isKnown = heardS !== undefined && Number.isFinite(endS);
      const endedAt = isKnown ? performance.now() - Math.max(0, heardS - endS) * 1000 : 0;
      reader.line(text, lang, srcS, { endedAt });
    },

    duckChanged() {
      if (route.on()) quietly(() => route.duck(duckLevel()));
    },
    tidy: route.tidy,
    cleanup: route.cleanup,
    endNow() {
      quietly(dubStop);
      route.stopNow();
    },
  };
}
