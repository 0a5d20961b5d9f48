import { quietly } from '../../core/background';
import type { SoundProgram, SoundServer } from '../../platform/sound-server';
import type { SoundSteps } from '../../platform/sound-steps';
import { RATE } from '../../shared/sound';
import { moveStreams } from '../routing/changes';
import { askStreams, propertyOf } from '../routing/devices';

export type RecorderError = '' | 'not-supported' | 'no-recorder' | 'recorder-died';

export interface RecorderPorts {
  sound: Pick<SoundServer, 'start' | 'watch' | 'defaultSink' | 'follow'>;
  log(line: string): void;
  heard(samples: Float32Array): void;
  /** Another recorder, an error, or the server has taken it elsewhere. */
  changed(): void;
}

const READ_EVERY_MS = 100;
const RESTART_AFTER_MS = 1500;
const MOST_RESTARTS = 5;
/** Behind one that ran as long as this, the trouble is a new one: a headset may drop out all through a long call. */
const WELL_MS = 60_000;
/** A recorder that ends sooner without a sound has not started at all. */
const START_MS = 3000;
/** A switch of the output comes as several events. */
const SETTLED_MS = 300;

/** The output by its name: PipeWire takes "@DEFAULT_MONITOR@" for the microphone. */
const parec = (source: string, output: string) => [
  `--device=${source || (output ? `${output}.monitor` : '@DEFAULT_MONITOR@')}`,
  ...['--format=float32le', `--rate=${RATE}`, '--channels=1', '--raw', '--latency-msec=60'],
  ...['--client-name=Murvo', "--stream-name=Murvo: the computer's sound"],
];
/** It knows outputs, and no monitors: asked for one, it would record the microphone too. */
const pwRecord = (source: string) => [
  ...['--rate', `${RATE}`, '--channels', '1', '--format', 'f32'],
  ...(source ? ['--target', source.replace(/\.monitor$/, '')] : []),
  ...(!source || source.endsWith('.monitor') ? ['-P', '{ stream.capture.sink = true }'] : []),
  '-',
];
/** The best one first. */
const RECORDERS = [
  { command: 'parec', parameters: parec },
  { command: 'pw-record', parameters: pwRecord },
] as const;

/** Bytes as samples. Those of a sample that came in two wait for the rest of it. */
function createReader() {
  let rest = Buffer.alloc(0);
  return (chunk: Buffer): Float32Array => {
    const bytes = rest.length > 0 ? Buffer.concat([rest, chunk]) : chunk;
    const samples = new Float32Array(Math.floor(bytes.length / 4));
    new Uint8Array(samples.buffer).set(bytes.subarray(0, samples.byteLength));
    for (let index = 0; index < samples.length; index++) {
      const sample = samples[index] ?? 0;
      // One that is no number would deafen whatever remembers what it heard.
      if (!(Math.abs(sample) <= 1)) samples[index] = Math.sign(sample) || 0;
    }
    rest = Buffer.from(bytes.subarray(samples.length * 4));
    return samples;
  };
}

/** A microphone that becomes the default takes along whoever recorded the last one. Gives where to, if it was so. */
function* bringBack(pid: number, place: string): SoundSteps<string> {
  const streams = (yield* askStreams('source')) ?? [];
  const ours = streams.find(({ record }) => propertyOf(record, 'application.process.id') === `${pid}`);
  if (!ours?.place || ours.place === place) return '';
  yield* moveStreams('source', new Map([[ours.index, place]]));
  return ours.place;
}

/** Reads one source of sound for as long as there is a way to: by default what the computer plays, wherever it does. */
export function createRecorder({ sound, log, heard, changed }: RecorderPorts, device: string) {
  let isOn = false;
  let source = device;
  let running: { program: SoundProgram; index: number } | null = null;
  /** Counts what was started and stopped, for answers that come too late. */
  let turn = 0;
  let restarts = 0;
  let restart: NodeJS.Timeout | undefined;
  /** These have brought sound: when one ends, it is the sound server that has gone. */
  const proven = new Set<string>();
  let error: RecorderError = '';
  /** The default output, as it was when the recorder started. */
  let output = '';
  let stopWatching = () => {};

  function fail(why: RecorderError): void {
    error = why;
    changed();
  }

  function halt(): void {
    turn += 1;
    clearTimeout(restart);
    running?.program.stop();
    running = null;
  }

  async function run(index: number): Promise<void> {
    halt();
    const mine = turn;
    const now = source ? '' : ((await sound.defaultSink()) ?? '');
    if (mine !== turn) return;
    output = now;
    record(index);
  }

  /** `ended`: a better one that is on this computer, but ended at once. */
  function record(index: number, ended: number | null = null): void {
    const recorder = RECORDERS[index];
    if (!recorder) {
      if (ended === null) {
        log('no recorder on this computer (parec / pw-record)');
        fail('no-recorder');
      } else died(ended);
      return;
    }
    const { command, parameters } = recorder;
    const read = createReader();
    const began = performance.now();
    const program = sound.start(command, parameters(source, output), {
      every: READ_EVERY_MS,
      heard(bytes) {
        proven.add(command);
        heard(read(bytes));
      },
      ended(reason, isMissing) {
        log(reason);
        running = null;
        if (performance.now() - began >= WELL_MS) restarts = 0;
        const hasStarted = proven.has(command) || performance.now() - began >= START_MS;
        if (isMissing) record(index + 1, ended);
        else if (hasStarted || index + 1 === RECORDERS.length) died(index);
        else record(index + 1, index);
      },
    });
    running = { program, index };
    error = '';
    log(`listening through ${command}${source && ` (${source})`}`);
    changed();
  }

  function died(index: number): void {
    if (restarts === MOST_RESTARTS) {
      // The recorders may be here, and nothing to record from.
      fail(source || output || proven.size > 0 ? 'recorder-died' : 'no-recorder');
      return;
    }
    restarts += 1;
    restart = setTimeout(() => {
      // The sound server may have gone with it, and who told of its devices with that.
      watchDefaults();
      quietly(() => run(index));
    }, RESTART_AFTER_MS);
  }

  function watchDefaults(): void {
    stopWatching();
    let settled: NodeJS.Timeout | undefined;
    const stop = sound.watch((events) => {
      if (!events.includes('on server')) return;
      quietly(stay);
      clearTimeout(settled);
      settled = setTimeout(() => quietly(followDefaults), SETTLED_MS);
    });
    stopWatching = () => {
      clearTimeout(settled);
      stop();
    };
  }

  /** Has it record where it did. Gives the output instead if that is another one now: its sound is the one to hear. */
  async function stay(): Promise<string> {
    const now = source ? '' : await sound.defaultSink();
    if (!isOn) return '';
    if (now && !source && now !== output) return now;
    const place = source || (output && `${output}.monitor`);
    const pid = running?.program.pid;
    const was = pid && place && (await sound.follow(bringBack(pid, place)));
    if (!was || !isOn) return '';
    log(`the sound server had taken the recorder to ${was}`);
    changed();
    return '';
  }

  async function followDefaults(): Promise<void> {
    // PipeWire takes it along a little later.
    const now = await stay();
    if (!now) return;
    log(`the output is now ${now} (was ${output || '?'})`);
    await run(running?.index ?? 0);
  }

  return {
    start(): void {
      isOn = true;
      restarts = 0;
      error = '';
      if (process.platform === 'linux') {
        quietly(() => run(0));
        watchDefaults();
      } else fail('not-supported');
    },
    stop(): void {
      isOn = false;
      halt();
      stopWatching();
    },
    /** Empty: the default output again. */
    setSource(next: string): void {
      if (next === source) return;
      source = next;
      log(`the sound is read from ${source || 'the default output'} now`);
      if (!isOn) return;
      restarts = 0;
      quietly(() => run(0));
    },
    name: () => (running ? (RECORDERS[running.index]?.command ?? '') : ''),
    error: () => error,
  };
}
