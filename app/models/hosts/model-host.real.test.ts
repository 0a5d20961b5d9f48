/*
 * Runs the built host as a real process with small models, to see what mocks cannot show: native
 * libraries that refuse damaged files, work that is finished before a release, a hung process that
 * is stopped, and one that ends when it is empty or its parent dies. Most tests get a host from
 * `start`, and `afterEach` stops it. The last table checks the deadlines without any process.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { llamaModel } from '../../../dev/models/llama';
import { parakeetModel, voiceModel } from '../../../dev/models/onnx';
import { whisperModel } from '../../../dev/models/whisper';
import { buildModelHost, writeFiles } from '../testing';
import { createModelHost, deadlineFor, type ModelHost } from './model-host';

const script = buildModelHost();
let folder: string;
let whisper: string;
let llama: string;
// Written once and shared; tests that need damaged files write their own.
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'models-'));
  const files = writeFiles(folder, { 'whisper.bin': whisperModel(), 'llama.gguf': llamaModel() });
  whisper = files['whisper.bin'];
  llama = files['llama.gguf'];
});

let lines: string[] = [];
let host: ModelHost;
/**
 * A fresh host and log for each test. The process itself starts only with the first question.
 */
const start = () => {
  lines = [];
  host = createModelHost({ name: 'test', script, log: (line) => lines.push(line) });
  return host;
};
afterEach(() => {
  vi.unstubAllEnvs();
  // Tests that need no host may run before one exists.
  host?.stop();
});

/**
 * A sine wave at a third of full volume, 16,000 samples a second.
 */
const sound = (seconds: number) =>
  Float32Array.from({ length: seconds * 16_000 }, (_, index) => Math.sin(index / 10) / 3);
/**
 * Each name gets a folder of its own, so that a test can damage its copy without touching
 * another's.
 */
const parakeetFiles = (name: string, files = parakeetModel()) => {
  const paths = writeFiles(path.join(folder, name), files);
  return {
    encoder: paths['encoder.int8.onnx'],
    decoder: paths['decoder.int8.onnx'],
    joiner: paths['joiner.int8.onnx'],
    tokens: paths['tokens.txt'],
    threads: 1,
  };
};

describe('the process of the models', () => {
  it('hears with Whisper, also a language that the library would die of', async () => {
    const context = await start().whisper.initWhisper({ filePath: whisper, useGpu: false }, 'default');
    const heard = { text: ' hello from the test model.', language: 'en' };
    // The space in front belongs to the raw answer; the ear trims it later.
    expect(await context.transcribeData(new Int16Array(16_000), { language: 'xx' })).toEqual(heard);
    // Just one line: what the library writes is logged only where it smells of trouble.
    expect(lines).toEqual([expect.stringMatching(/^model host «test»: up \(pid \d+, low priority\)$/)]);
  });

  it('lets a model go once it has done its work, and answers nobody with another one', async () => {
    const context = await start().whisper.initWhisper({ filePath: whisper, useGpu: false }, 'default');
    // Both are asked before the release and not awaited, so the release has to wait behind them.
    const hearings = [1, 2].map(() => context.transcribeData(new Int16Array(16_000)));
    // The second call finds the model already given up and returns at once, so it is counted down
    // only once.
    await Promise.all([context.release(), context.release()]);
    for (const hearing of hearings) expect((await hearing).text).toContain('hello');
    // The process still runs and `run` has not changed, so this question does reach it, and the
    // refusal comes from there.
    await expect(context.transcribeData(new Int16Array(16_000))).rejects.toThrow('it was let go');
  });

  it('writes with llama', async () => {
    const model = await start().llama.loadModel({ model: llama }, 'default');
    const options = { prompt: 'Say it\n', n_predict: 20, temperature: 0, stop: ['<end_of_turn>'] };
    expect(await model.completion(options)).toEqual({ text: ' Hallo Welt.' });
    expect(await host.llama.getBackendDevicesInfo('default')).toEqual([expect.objectContaining({ type: 'cpu' })]);
  });

  it('hears with Parakeet, and speaks clause by clause', async () => {
    const recognizer = await start().speech.loadRecognizer(parakeetFiles('whole'));
    expect(await recognizer.recognize(sound(1))).toBe('hello from the test model.');
    expect(await recognizer.recognize(new Float32Array(8000))).toBe('');
    // The end of a dictation overtakes a stale guess, and both are heard before the model goes.
    const done: string[] = [];
    // The long one is asked first, yet the short one must be done first.
    const hearings = [300, 1].map((length) => recognizer.recognize(sound(length)).then(() => done.push(`${length} s`)));
    await recognizer.release();
    // Checked right after the release: both hearings must have been answered by then.
    expect(done).toEqual(['1 s', '300 s']);
    await Promise.all(hearings);

    const files = writeFiles(path.join(folder, 'voice'), voiceModel());
    // The same host, so the recognizer's process now serves a voice.
    const voice = await host.speech.loadVoice({ model: files['voice.onnx'], tokens: files['tokens.txt'], threads: 1 });
    const clauses: Float32Array[] = [];
    // The phonemes are given, so the text can stay empty. Two entries make two clauses.
    const speech = { text: '', phonemes: ['fˈaɪn.', 'ɡʊd.'], speed: 1 };
    const { samples, sampleRate } = await voice.speak(speech, (clause) => clauses.push(clause));
    expect([sampleRate, voice.sampleRate, clauses.length]).toEqual([22_050, 22_050, 2]);
    // The clauses together are as long as the whole.
    expect(clauses.reduce((sum, clause) => sum + clause.length, 0)).toBe(samples.length);
  });

  it('answers for damaged files and lives on, or starts again', async () => {
    const damaged = (name: string, content: Buffer | string) => {
      writeFileSync(path.join(folder, name), content);
      return path.join(folder, name);
    };
    const cut = damaged('cut.bin', whisperModel());
    truncateSync(cut, 1_000_000);
    const cutTokens = parakeetFiles('cut');
    truncateSync(cutTokens.tokens, 20);
    // Readable, but not the list that belongs to this model.
    const swapped = { ...parakeetModel(), 'tokens.txt': Buffer.from('<unk> 0\n<blk> 2\n▁hello 1\n') };
    const noModel = { ...parakeetModel(), 'encoder.int8.onnx': Buffer.from('a page of the hotel') };
    start();
    // Functions, so that each load begins only after the one before has failed.
    for (const load of [
      () => host.whisper.initWhisper({ filePath: cut, useGpu: false }, 'default'),
      () => host.llama.loadModel({ model: path.join(folder, 'none.gguf') }, 'default'),
      () => host.llama.loadModel({ model: damaged('page.gguf', 'a page of the hotel') }, 'default'),
      () => host.speech.loadRecognizer(cutTokens),
      () => host.speech.loadRecognizer(parakeetFiles('swapped', swapped)),
      () => host.speech.loadRecognizer(parakeetFiles('no model', noModel)),
    ]) {
      await expect(load()).rejects.toThrow();
    }
    // Six failures and a single start: the process refused the files and did not die of them.
    expect(lines.filter((line) => line.includes('up (pid'))).toHaveLength(1);

    // The library checks nothing in here.
    const cutLlama = damaged('cut.gguf', llamaModel().subarray(0, 5000));
    // The first four bytes are intact, so the check in `loadLlama` lets this file through to the
    // library. Should that end the process, the next load starts another.
    await expect(host.llama.loadModel({ model: cutLlama }, 'default')).rejects.toThrow();
    const recognizer = await host.speech.loadRecognizer(parakeetFiles('whole'));
    expect(await recognizer.recognize(sound(1))).toContain('hello');
  });

  it('is abandoned with all its models when it hangs, and ends by itself when it holds none', async () => {
    const context = await start().whisper.initWhisper({ filePath: whisper, useGpu: false }, 'default');
    const gone = vi.fn();
    host.onExit(gone);
    // Set after the load, which would otherwise have had 1 ms as well.
    vi.stubEnv('MURVO_MODEL_DEADLINE_MS', '1');
    await expect(context.transcribeData(new Int16Array(160_000))).rejects.toThrow('no answer to whisper.transcribe');
    // Whoever holds models learns of their loss here.
    expect(gone).toHaveBeenCalledTimes(1);
    // 1 ms, told in whole seconds.
    expect(lines.at(-1)).toContain('«test»: no answer to whisper.transcribe in 0 s - the process is stopped');
    // The next load needs its usual time again.
    vi.unstubAllEnvs();

    // Only these two are faked: `setImmediate` and the messages between the processes must stay
    // real.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const another = await host.whisper.initWhisper({ filePath: whisper, useGpu: false }, 'default');
    // This model belongs to the process before, so `work` refuses it without asking the new one,
    // where the same handle could mean another model.
    await expect(context.transcribeData(new Int16Array(1600))).rejects.toThrow('it was let go');
    // Twice the 5 s that an empty host is kept, but this one still holds a model.
    vi.advanceTimersByTime(10_000);
    expect(host.running()).toBe(true);
    await another.release();
    // The rest timer is set in a `setImmediate` after the answer. Without this turn the clock
    // would move on before there is a timer to fire.
    await new Promise(setImmediate);
    vi.advanceTimersByTime(10_000);
    vi.useRealTimers();
    expect(host.running()).toBe(false);
    // Still once: an end for want of work is not reported as a loss.
    expect(gone).toHaveBeenCalledTimes(1);
  });
});

it('does not outlive the program, even when it is stuck', async () => {
  // A small program in between forks the host and prints the pid from its first message, so that
  // it can be killed in place of the test runner.
  const parent = `require('child_process').fork(${JSON.stringify(script)}, ['test']).on('message', ({ pid }) => console.log(pid))`;
  const program = spawn(process.execPath, ['-e', parent], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [line] = await once(program.stdout, 'data');
  const pid = Number(line);
  // Halted, the host can run none of its own code when its parent dies, and has to go all the
  // same.
  process.kill(pid, 'SIGSTOP');
  program.kill('SIGKILL');
  // Nobody may be there to bury it.
  const isGone = () => !existsSync(`/proc/${pid}/exe`);
  // A dead process that nobody has reaped keeps its entry in `/proc`, but `exe` no longer leads
  // anywhere.
  await vi.waitFor(() => expect(isGone()).toBe(true), 5000);
});

// Five seconds of sound add 5 * 4000 to 45,000, whether in 16-bit or float samples. The variable
// counts only as a number above 0, so an empty one, `x` and `0` change nothing, while 500 replaces
// the whole sum. `release` and `ping` are settled before it is read.
it.each([
  ['whisper.transcribe', { samples: new Int16Array(5 * 16_000) }, '', 65_000],
  ['speech.recognize', { samples: new Float32Array(5 * 16_000) }, 'x', 65_000],
  ['llama.load', {}, '0', 180_000],
  ['speech.voice', {}, '', 60_000],
  ['whisper.transcribe', { samples: new Int16Array(5 * 16_000) }, '500', 500],
  ['release', {}, '500', 10_000],
  ['ping', {}, '500', 0],
])('waits for %s as long as it may take', (op, details, told, limit) => {
  vi.stubEnv('MURVO_MODEL_DEADLINE_MS', told);
  expect(deadlineFor(op, details)).toBe(limit);
});
