import type { ChildProcess } from 'node:child_process';
import { quietly } from '../../core/background';
import type { Logger } from '../../core/logger';
import type { CallVoiceStatus } from '../../shared/calls';
import type { Pacing, PacingPorts, Synth } from '../sound/pacing';

/** Reads finished lines aloud, one after the other. */
export type ReadingQueue = Pick<Pacing, 'line' | 'stop' | 'behind'>;

/** The process that plays the voice into the person's real output. */
export interface DubPlayer {
  proc: Pick<ChildProcess, 'stdin' | 'kill'>;
  rate: number;
  device: string;
  dead: boolean;
}

export interface DubbingPorts {
  logger: Pick<Logger, 'info'>;
  settings(): { readonly callsDub: boolean };
  callsTarget(): string;
  callIsOn(): boolean;
  /** The service is to hear the calls; and it does hear this one. */
  cloudWanted(): boolean;
  cloudActive(): boolean;
  voiceStatusFor(language: string): CallVoiceStatus;
  cloudSynth: Synth;
  localSynth: Synth;
  createQueue(ports: PacingPorts): ReadingQueue;
  play(samples: Float32Array, rate: number): void;
}

/** The translation of a call, read aloud. */
export function createDubbing(ports: DubbingPorts) {
  let queue: ReadingQueue | null = null;
  let player: DubPlayer | null = null;

  return {
    player: () => player,
    setPlayer(next: DubPlayer): void {
      player = next;
    },

    dubWanted(): boolean {
      const { MURVO_CALLS_DEVICE: source, MURVO_CALLS_ROUTE_REAL: output } = process.env;
      // A check with sound of its own must not take the real sound's way.
      if (source && !output) return false;
      const target = ports.callsTarget();
      if (!ports.settings().callsDub || !target || !ports.callIsOn()) return false;
      if (ports.cloudWanted()) return true;
      const { installed, espeak } = ports.voiceStatusFor(target);
      return installed === true && espeak === true;
    },

    dubber(): ReadingQueue {
      queue ??= ports.createQueue({
        // Decided line by line: the service may drop out in the middle of a call.
        synth: (...line) => (ports.cloudActive() ? ports.cloudSynth : ports.localSynth)(...line),
        play: ports.play,
        log: ports.logger.info,
      });
      return queue;
    },

    dubStop(): void {
      queue?.stop();
      const ending = player?.proc;
      player = null;
      quietly(() => ending?.stdin?.end());
      quietly(() => ending?.kill('SIGTERM'));
    },
  };
}
