import { spawn, spawnSync } from 'node:child_process';
import { Refusal } from './input';

export interface Heard {
  /** One line for each stretch of speech between two pauses. */
  lines: string[];
  seconds: number;
}

/** One recording on its way through decoder and recogniser. */
export interface Hearing {
  write(bytes: Uint8Array): void;
  end(): Promise<Heard>;
  drop(): void;
}

export interface Ear {
  open(): Hearing;
  /** Starts a recogniser ahead of the next recording: loading its model takes longer than hearing a sentence. */
  warm(): void;
  close(): void;
}

/** Each reads 16 kHz samples from its standard input and prints a line after each stretch of speech. */
const RECOGNISERS = [
  {
    program: 'pocketsphinx_continuous',
    options: '-infile /dev/stdin -logfn /dev/null -topn 8',
    text: (line: string) => line,
  },
  {
    program: 'pocketsphinx',
    options: '-loglevel FATAL live -',
    text: (line: string) => String((JSON.parse(line) as { t?: unknown }).t ?? ''),
  },
];

/**
 * The window's microphone leaves dead silence round the words and is louder than the recogniser likes. It has learned
 * from recordings made in rooms: quieter, and with the tone of a room beneath, it takes fewer words for others.
 */
const ROOM =
  'anoisesrc=colour=pink:amplitude=0.002:seed=1:sample_rate=16000[room];' +
  '[0:a]aresample=16000,volume=0.35[voice];[voice][room]amix=duration=first:normalize=0';
const DECODER =
  'ffmpeg -v error -nostats -progress pipe:2 -i pipe:0 ' +
  `-filter_complex '${ROOM}' -f s16le -ac 1 -ar 16000 -flush_packets 1 pipe:1`;
/** Ten minutes of speech take about two to be heard, more on a busy computer. */
const PATIENCE_MS = 10 * 60_000;

const installed = (program: string) => spawnSync('sh', ['-c', 'command -v "$0"', program]).status === 0;

function findRecogniser() {
  const recogniser = RECOGNISERS.find(({ program }) => installed(program));
  const missing = [recogniser ? '' : 'pocketsphinx', installed('ffmpeg') ? '' : 'ffmpeg'].filter(Boolean);
  return {
    recogniser,
    problem: missing.length > 0 ? `This service cannot hear without ${missing.join(' and ')}.` : '',
  };
}

/** What the decoder says on its error output: its progress as `key=value` lines, and what went wrong. */
function readDecoder(output: string) {
  const microseconds = [...output.matchAll(/^out_time_us=(\d+)$/gm)].at(-1)?.[1];
  const problem = output.split('\n').filter((line) => line && !/^\w+=/.test(line));
  return { seconds: Number(microseconds ?? 0) / 1e6, problem: problem.at(-1) };
}

function startPipeline(recogniser: (typeof RECOGNISERS)[number]) {
  // A pipeline of the shell, because the recogniser can open a pipe by name but not the sockets that Node hands out.
  const child = spawn('sh', ['-c', `${DECODER} | ${recogniser.program} ${recogniser.options}`], { detached: true });
  let heard = '';
  let decoder = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    heard += text;
  });
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    decoder += text;
  });
  // A recogniser that died tells so when it closes.
  child.stdin.on('error', () => {});
  const closed = new Promise<number | null>((resolve) => {
    child.on('error', () => resolve(null));
    child.on('close', resolve);
  });

  function kill() {
    if (child.pid === undefined || child.exitCode !== null) return;
    try {
      process.kill(-child.pid, 'SIGKILL');
    } catch {
      // It has just ended by itself.
    }
  }

  async function end(): Promise<Heard> {
    child.stdin.end();
    const deadline = setTimeout(kill, PATIENCE_MS);
    const code = await closed;
    clearTimeout(deadline);
    const { seconds, problem } = readDecoder(decoder);
    if (seconds === 0 && problem) throw new Refusal(422, 'The recording cannot be read.');
    if (code !== 0) throw new Refusal(503, 'The recogniser of this service failed.');
    const lines = heard.split('\n').filter((line) => line.trim());
    return { lines: lines.map(recogniser.text).filter(Boolean), seconds };
  }

  return { write: (bytes: Uint8Array) => void child.stdin.write(bytes), end, drop: kill, closed };
}

export function createEar(): Ear {
  let found: ReturnType<typeof findRecogniser> | undefined;
  let waiting: ReturnType<typeof startPipeline> | undefined;
  const running = new Set<ReturnType<typeof startPipeline>>();
  let over = false;

  function start() {
    found ??= findRecogniser();
    if (found.problem || !found.recogniser) throw new Refusal(503, found.problem);
    const pipeline = startPipeline(found.recogniser);
    running.add(pipeline);
    void pipeline.closed.then(() => {
      running.delete(pipeline);
      if (waiting === pipeline) waiting = undefined;
    });
    return pipeline;
  }

  function warm() {
    if (over || waiting) return;
    found ??= findRecogniser();
    if (!found.problem) waiting = start();
  }

  return {
    open() {
      const pipeline = waiting ?? start();
      waiting = undefined;
      // Not sooner: loading a model would slow down the hearing.
      void pipeline.closed.then(warm);
      return pipeline;
    },
    warm,
    close() {
      over = true;
      for (const pipeline of running) pipeline.drop();
    },
  };
}
