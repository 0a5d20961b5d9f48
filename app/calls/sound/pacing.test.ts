/*
 * Runs createPacing with a made-up voice, player and clock, and checks what speed it asks for,
 * what it plays and which lines it lets go. The voice answers with chunks that the test chose, and
 * plain arrays keep what comes out. Time stands still unless wait moves it. Lines are read in a
 * chain of promises, so settle has to run before the outcome can be looked at.
 */
import { expect, it } from 'vitest';
import { createPacing, type Making, type ReadLine, type Synth } from './pacing';

const RATE = 16_000;
const voice = (seconds: number) => new Float32Array(Math.round(seconds * RATE)).fill(0.5);
const quiet = (seconds: number) => new Float32Array(Math.round(seconds * RATE));
const join = (...parts: Float32Array[]) => Float32Array.from(parts.flatMap((part) => [...part]));
/** Fifty letters take 4.15 s at first. */
const letters = (count: number) => 'abcde '.repeat(count / 5 + 1).slice(0, count * 1.2);

interface Made {
  clauses: Float32Array[];
  how?: Making;
  whole?: Float32Array;
}

/** Makes clauses of these lengths at the speed that it is asked for, or at the one that it tells. */
function start(make: (text: string) => Made | Promise<Made>) {
  // Above 0, so that words can have ended before now: an end of 0 means not told.
  let time = 1000;
  const asked: (number | undefined)[] = [];
  const played: number[] = [];
  const lines: ReadLine[] = [];
  const logged: string[] = [];
  const synth: Synth = async (text, _, { speed, onChunk }) => {
    asked.push(speed);
    const { clauses, how, whole } = await make(text);
    for (const clause of clauses) onChunk?.(clause, RATE, how);
    return { samples: whole ?? join(...clauses), sampleRate: RATE, speed: how?.speed };
  };
  const pacing = createPacing({
    synth,
    play: (samples) => played.push(samples.length / RATE),
    log: (line) => logged.push(line),
    now: () => time,
    onRead: (line) => lines.push(line),
  });
  // setImmediate comes after the promise callbacks that are waiting, so a chain without timers has
  // run through by then.
  const settle = () => new Promise(setImmediate);
  return {
    ...pacing,
    asked,
    played,
    lines,
    logged,
    settle,
    wait(seconds: number) {
      time += seconds * 1000;
    },
  };
}

// 50 letters foresee 4.15 s, and 3 s said give 2.76 s: 4.15 / 2.76 = 1.5036. Being 1 s behind
// takes off 0.6 s, and 4.15 / 2.16 = 1.92 is cut to the voice's limit of 1.75.
it.each<[what: string, count: number, seconds: number, late: number, speed: number]>([
  ['in the time that its words took', 50, 3, 0, 1.5036],
  ['no slower than people talk', 20, 3, 0, 1.05],
  ['in its own time, when none is told', 50, 0, 0, 1.087],
  ['faster while it is behind', 50, 3, 1, 1.75],
])('reads a line %s', async (_, count, seconds, late, speed) => {
  const { line, settle, asked } = start(() => ({ clauses: [voice(late || 1)] }));
  // The first line is what the second one waits for, in a language of its own.
  if (late) line('x', 'ru', late);
  line(letters(count), 'en', seconds);
  await settle();
  expect(asked.at(-1)).toBeCloseTo(speed, 3);
});

it('makes up on the sound what the voice cannot reach', async () => {
  // The voice tells 1.2 where 1.5036 is wanted, so the stretcher adds 1.5036 / 1.2 = 1.253.
  const { line, settle, lines, played } = start(() => ({ clauses: [voice(3)], how: { stream: true, speed: 1.2 } }));
  line(letters(50), 'en', 3, { endedAt: 400 });
  await settle();
  expect(played.reduce((sum, length) => sum + length, 0)).toBeCloseTo(3 / 1.253, 1);
  expect(lines).toEqual([expect.objectContaining({ speed: expect.closeTo(1.5036, 3), startAt: 1000, after: 600 })]);
});

it('lets a line go when it is too far behind, a short one sooner', async () => {
  const { line, settle, stats, behind, wait, logged } = start((text) => ({
    clauses: [voice(text === 'long' ? 7 : 0.1)],
  }));
  // Its 7 s put the second line past the limit of 6 s. After the wait 3 s are left, where only
  // lines of up to 14 letters are let go: the last one has 15.
  line('long', 'en', 1);
  line(letters(50), 'en', 3);
  await settle();
  wait(4);
  expect(behind()).toBeCloseTo(3);
  line('abcd efgh ijkl mn', 'en', 1);
  line('abcd efgh ijkl mno', 'en', 1);
  await settle();
  expect(stats()).toMatchObject({ read: 2, skipped: 2 });
  expect(logged).toContain('calls: a line not read aloud (3.0 s behind, 14 letters)');
});

// A clause keeps 0.03 s before its sound and 0.07 s behind it, so 1 s becomes 1.1 s. A stream is
// trimmed only before its first sound.
it.each<[string, Float32Array[], Making | undefined, Float32Array | undefined, number[]]>([
  ['clauses, each close to its words', [join(quiet(0.1), voice(1), quiet(0.2)), quiet(1)], undefined, undefined, [1.1]],
  [
    'a stream with the pauses inside it',
    [quiet(0.1), join(quiet(0.1), voice(0.1)), quiet(0.1), voice(0.1)],
    { stream: true },
    undefined,
    [0.13, 0.1, 0.1],
  ],
  ['a whole line', [], undefined, join(quiet(1), voice(1)), [1.03]],
])('plays %s', async (_, clauses, how, whole, lengths) => {
  const { line, settle, played } = start(() => ({ clauses, how, whole }));
  line(letters(20), 'en', 3);
  await settle();
  expect(played.map((length) => Math.round(length * 100) / 100)).toEqual(lengths);
});

it('learns how fast a voice speaks, language by language', async () => {
  const { line, settle, asked, stats } = start(() => ({ clauses: [voice(2)] }));
  line(letters(20), 'en', 3);
  line(letters(20), 'en', 1);
  await settle();
  // 2 s at 1.05 for 20 letters.
  expect(asked).toEqual([1.05, 1.75]);
  // The second voice is stretched as well, but shorter length and higher speed cancel out: 2 ×
  // 1.75 / 20 = 0.175.
  expect(stats().spc.en).toBeCloseTo(0.105 + 0.3 * (0.175 - 0.105));
});

it('lets a line go that was said long ago', async () => {
  const { line, settle, played, wait } = start(() => ({ clauses: [voice(1)] }));
  wait(60);
  line('said while nobody could hear it', 'en', 3, { endedAt: 1000 });
  line('said just now', 'en', 3, { endedAt: 58_000 });
  await settle();
  expect(played).toHaveLength(1);
});

it('plays nothing more behind a stop, and reads on afterwards', async () => {
  let finish = () => {};
  const { line, settle, played, behind, stop } = start(async (text) => {
    if (text === 'one') await new Promise<void>((resolve) => (finish = resolve));
    return { clauses: [voice(1)] };
  });
  line('one', 'en', 1);
  line('two', 'en', 1);
  // The first line has to be with the voice before the stop, or finish would still be the empty
  // function.
  await settle();
  stop();
  line('three', 'en', 1);
  finish();
  await settle();
  expect(played).toEqual([1]);
  expect(behind()).toBe(1);
});

it('goes on when a voice fails', async () => {
  const { line, settle, played, logged } = start(async (text) => {
    if (text === 'one') throw new Error('no voice');
    return { clauses: [voice(1)] };
  });
  // Without letters it never joins the queue and logs nothing, so the first log line is the
  // failure.
  line(' … ', 'en', 1);
  line('one', 'en', 1);
  line('two', 'en', 1);
  await settle();
  expect(played).toEqual([1]);
  expect(logged[0]).toBe('calls: a line not read aloud (no voice)');
});
