import { reasonOf } from '../../core/errors';
import type { SoundServer } from '../../platform/sound-server';
import type { CallsStatus, HeardLine } from '../../shared/calls';
import { createEmitter } from '../../shell/events';
import { ask } from '../ask';
import { type Cutter, createCutter, FRAME, type Lengths } from '../hearing/cutter';
import { createEarQueue, type HeardPiece, type Recognize } from '../hearing/ear-queue';
import { createJudge, type Detector, type Judge } from '../hearing/judge';
import { levelOf } from '../samples';
import { createRecorder, type RecorderError } from './recorder';

export type CaptureState = Required<
  Pick<CallsStatus, 'on' | 'recorder' | 'seconds' | 'waiting' | 'quietS' | 'talking'>
> & { error: RecorderError };

export interface CapturePorts {
  sound: Pick<SoundServer, 'start' | 'watch' | 'defaultSink' | 'follow'>;
  /** Hears a piece, or a draft of one. */
  recognize: Recognize;
  /** Without one, loudness tells voices from the rest. */
  detector: Detector | null;
  log(line: string): void;
  /** A source to read. Left out: what the computer plays, wherever it does. */
  device?: string;
  /** How loud the source has what is played into it; 1: as it is, 0: muted. */
  loudness?(): number;
  /** The person dictates with the same ear: for a while the lines wait. */
  held?(): boolean;
  /** The sound counts as quiet now. */
  deaf?(): boolean;
  /** Other lengths for the pieces. */
  shape?(): Partial<Lengths> | null;
  /** Left out: pieces are heard while they are said. False: only once they are finished. */
  drafts?: false;
  /** Seconds between two drafts; 0: as usual. */
  draftEvery?(): number;
}

interface CaptureEvents {
  line: HeardLine;
  /** Of the sound, from 0 to 1. */
  level: number;
  audio: HeardPiece;
  state: CaptureState;
}

export type Capture = ReturnType<typeof createCapture>;

const LEVEL_EVERY_MS = 80;
const QUIETEST_DB = -60;
const LOUDEST_DB = -12;
const DRAFT_EVERY_S = 0.6;
/** Between two drafts the ear stays free for others. */
const EAR_SHARE = 1.6;

/** Hears one source of sound: what is said in it comes out as lines, piece by piece. */
export function createCapture(ports: CapturePorts) {
  const { device = '', detector } = ports;
  const log = (line: string) => ports.log(`calls: ${line}`);
  const events = createEmitter<CaptureEvents>((failure) => log(`a listener failed (${reasonOf(failure)})`));
  /** While it is on. */
  let hearing: Hearing | null = null;
  let lastId = 0;
  let peak = 0;
  let levelAt = Number.NEGATIVE_INFINITY;
  let isEnding = false;

  const queue = createEarQueue({
    recognize: ports.recognize,
    isHeld: () => ask(ports.held, false),
    log,
    line: (line) => events.emit('line', line),
    heard: (piece) => events.emit('audio', piece),
  });
  const recorder = createRecorder(
    { sound: ports.sound, log, heard: (samples) => push(asPlayed(samples)), changed: tellState },
    device,
  );

  function tellLevel(samples: Float32Array): void {
    for (let at = 0; at < samples.length; at += FRAME) peak = Math.max(peak, levelOf(samples.subarray(at, at + FRAME)));
    if (performance.now() - levelAt < LEVEL_EVERY_MS) return;
    const decibels = 20 * Math.log10(Math.max(peak, 1e-6));
    const level = (decibels - QUIETEST_DB) / (LOUDEST_DB - QUIETEST_DB);
    levelAt = performance.now();
    peak = 0;
    events.emit('level', Math.max(0, Math.min(1, level)));
  }

  function wantsDraft(since: number): boolean {
    if (ports.drafts === false || !queue.isFree()) return false;
    const every = ask(ports.draftEvery, 0);
    return since >= Math.max(every > 0 ? every : DRAFT_EVERY_S, (EAR_SHARE * queue.lastMs()) / 1000);
  }

  function begin(): Hearing {
    const cutter = createCutter({
      nextId: () => ++lastId,
      isJudged: detector !== null,
      shape: () => ask(ports.shape, null),
      isDeaf: () => ask(ports.deaf, false),
      finished: queue.finish,
      wantsDraft,
      drafted: queue.draft,
    });
    return { cutter, judge: detector && createJudge(cutter, detector) };
  }

  function asPlayed(samples: Float32Array): Float32Array {
    const loudness = ask(ports.loudness, 1) || 1;
    return loudness === 1 ? samples : samples.map((sample) => Math.max(-1, Math.min(1, sample / loudness)));
  }

  function push(samples: Float32Array): void {
    if (!hearing || samples.length === 0) return;
    hearing.cutter.push(samples);
    hearing.judge?.judge(samples);
    tellLevel(samples);
  }

  function state(): CaptureState {
    return {
      on: hearing !== null,
      recorder: recorder.name(),
      error: recorder.error(),
      seconds: hearing?.cutter.seconds() ?? 0,
      waiting: queue.waiting(),
      quietS: hearing?.cutter.quietS() ?? 0,
      talking: hearing?.cutter.isTalking() ?? false,
    };
  }

  function tellState(): void {
    events.emit('state', state());
  }

  /** What was said until then is still heard. */
  async function end({ cutter, judge }: Hearing): Promise<void> {
    isEnding = true;
    await judge?.finish();
    cutter.end();
    isEnding = false;
    if (!hearing) detector?.rest();
  }

  return {
    start(): CaptureState {
      if (hearing) return state();
      hearing = begin();
      recorder.start();
      return state();
    },
    stop(): CaptureState {
      if (!hearing) return state();
      const ending = hearing;
      hearing = null;
      recorder.stop();
      void end(ending);
      tellState();
      return state();
    },
    state,
    /** Reads another source from now on; empty: the default output. What is being said goes on. */
    setDevice: recorder.setSource,
    /** The next samples, for sound that no recorder brings. */
    push,
    onLine: (listener: (line: HeardLine) => void) => events.on('line', listener),
    onLevel: (listener: (level: number) => void) => events.on('level', listener),
    onAudio: (listener: (piece: HeardPiece) => void) => events.on('audio', listener),
    onState: (listener: (state: CaptureState) => void) => events.on('state', listener),
    /** Nothing is being heard, and nothing waits for it. */
    idle: () => queue.waiting() === 0 && !isEnding,
  };
}

interface Hearing {
  cutter: Cutter;
  judge: Judge | null;
}
