import { isMissing } from '../../engine/recorder/microphone';
import { listenTo, loudness } from '../../engine/recorder/sound';
import { latest } from '../../kit/latest';

export type CheckState = 'idle' | 'listen' | 'ok' | 'quiet' | 'missing' | 'blocked';

/** Tells how loud an open microphone is, from 0 to 1. */
export interface Meter {
  level(): number;
  close(): void;
}

export interface CheckPorts {
  devices: Pick<MediaDevices, 'getUserMedia'>;
  /** Empty for the system's default. */
  preferredMicId(): string;
  newMeter(stream: MediaStream): Meter;
  /** Devices have names from now on. */
  opened(): void;
  changed(): void;
}

/** A voice is louder than this. */
const SPEECH = 0.16;
const ENOUGH_SPEECH_S = 0.5;
const LEAST_SPEECH_S = 0.4;
const LEAST_CHECK_S = 0.6;
const PAUSE_MS = 1200;
const PATIENCE_S = 5;
const NO_SPEECH_S = 0.15;
const LONGEST_S = 9;

const stop = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop();
};

/** Listens until somebody has spoken. Nothing of it is kept or sent. */
export function createMicrophoneCheck({ devices, ...ports }: CheckPorts) {
  let state: CheckState = 'idle';
  let isOpening = false;
  let hasPassed = false;
  /** What is known of the chosen microphone, when a check of it is broken off. */
  let known: 'idle' | 'ok' = 'idle';
  let meter: Meter | null = null;
  let level = 0;
  let startedAt = 0;
  let spoken = 0;
  let heardAt = 0;
  /** Whatever opens, fails or is decided for an older start is dropped. */
  const turn = latest();

  function set(next: CheckState) {
    state = next;
    ports.changed();
  }

  function close() {
    meter?.close();
    meter = null;
    level = 0;
  }

  function drop() {
    turn();
    close();
    isOpening = false;
  }

  function decide(now: number) {
    const isHeard = spoken >= LEAST_SPEECH_S && now - startedAt >= LEAST_CHECK_S * 1000;
    close();
    hasPassed ||= isHeard;
    if (isHeard) known = 'ok';
    set(isHeard ? 'ok' : 'quiet');
  }

  async function open() {
    const isCurrent = turn();
    const wanted = ports.preferredMicId();
    const audio = {
      channelCount: 1,
      echoCancellation: true,
      noiseSuppression: true,
      autoGainControl: true,
      ...(wanted && { deviceId: { exact: wanted } }),
    };
    isOpening = true;
    ports.changed();
    let stream: MediaStream | null = null;
    try {
      stream = await devices.getUserMedia({ audio });
      if (!isCurrent()) return stop(stream);
      isOpening = false;
      meter = ports.newMeter(stream);
      spoken = 0;
      // Not from the press: the system may have asked the person first.
      startedAt = performance.now();
      heardAt = startedAt;
      ports.opened();
      set('listen');
    } catch (failure) {
      if (stream) stop(stream);
      if (!isCurrent()) return;
      isOpening = false;
      set(isMissing(failure) ? 'missing' : 'blocked');
    }
  }

  return {
    state: () => state,
    isOpening: () => isOpening,
    hasPassed: () => hasPassed,
    level: () => level,
    /** The button: begins, or says that enough has been said. */
    async press() {
      if (state === 'listen') decide(performance.now());
      else await open();
    },
    /** For each picture that is drawn; `seconds` is the time since the one before. */
    hear(now: number, seconds: number) {
      if (!meter) return;
      level = 0.5 * level + 0.5 * meter.level();
      if (level > SPEECH) {
        spoken += seconds;
        heardAt = now;
      }
      const since = (now - startedAt) / 1000;
      const isOver = spoken > ENOUGH_SPEECH_S && now - heardAt > PAUSE_MS;
      if (isOver || since > LONGEST_S || (since > PATIENCE_S && spoken < NO_SPEECH_S)) decide(now);
    },
    stop() {
      if (state !== 'listen' && !isOpening) return;
      drop();
      set(known);
    },
    /** Another microphone has been chosen. */
    startOver() {
      drop();
      known = 'idle';
      set(known);
    },
  };
}

const GAIN = 9;

export function newMeter(stream: MediaStream): Meter {
  const sound = listenTo(stream);
  return {
    level() {
      const samples = sound.latest();
      return samples ? Math.min(1, loudness(samples) * GAIN) : 0;
    },
    close() {
      sound.close();
      stop(stream);
    },
  };
}
