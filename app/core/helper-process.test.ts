import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import esbuild from 'esbuild';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { createHelperProcess, type HelperPorts, type HelperProcess } from './helper-process';

const HELPER = `
  import { answerQuestions } from './helper-answers';
  answerQuestions('murvo-test', {
    pid: () => process.pid,
    half: ({ sound }) => sound.subarray(0, sound.length / 2),
    wait: ({ ms }) => new Promise((done) => setTimeout(done, ms, ms)),
    hang: () => { for (;;); },
    crash: () => process.exit(3),
    write: ({ text }) => void console.error(text),
    fail: () => { throw new Error('out of memory'); },
  });
`;

let folder: string;
let script: string;
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'murvo-helper-'));
  script = path.join(folder, 'helper.mjs');
  await esbuild.build({
    stdin: { contents: HELPER, resolveDir: __dirname },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: script,
  });
});
afterAll(() => rmSync(folder, { recursive: true }));

let helper: HelperProcess;
const start = (ports: Partial<HelperPorts> = {}) => {
  helper = createHelperProcess({ script, limitMs: () => 0, ...ports });
  return helper;
};
afterEach(() => helper.stop());

const isAlive = (pid: unknown) => {
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
};

it('gives each question its own answer, and sound as it is', async () => {
  const { ask, running } = start();
  expect(running()).toBe(false);
  const late = ask('wait', { ms: 100 });
  expect(await ask('half', { sound: new Int16Array([1, 2, 3, 4]) })).toEqual(new Int16Array([1, 2]));
  await expect(ask('fail')).rejects.toThrow('out of memory');
  await expect(ask('constructor')).rejects.toThrow('no such operation: constructor');
  await expect(ask('half', { sound: () => {} })).rejects.toThrow('could not be cloned');
  expect(await late).toBe(100);
});

it('fails what was asked when the process dies, tells so once, and starts another for the next question', async () => {
  const { ask, onExit } = start();
  const gone = vi.fn();
  onExit(() => {
    throw new Error('broken listener');
  });
  onExit(gone);
  onExit(vi.fn())();
  const first = await ask('pid');
  const open = [ask('wait', { ms: 60_000 }), ask('crash')];
  for (const { status, ...rest } of await Promise.allSettled(open)) {
    expect([status, String(Object.values(rest))]).toEqual(['rejected', 'Error: the process stopped (3)']);
  }
  expect(gone.mock.calls).toEqual([['3', 'the process stopped (3)']]);
  expect(await ask('pid')).not.toBe(first);
  expect(gone).toHaveBeenCalledTimes(1);
});

it('ends a process that hangs', async () => {
  const { ask, onExit } = start({ limitMs: (op) => (op === 'hang' ? 200 : 0) });
  const gone = vi.fn();
  onExit(gone);
  const pid = await ask('pid');
  for (const open of [ask('hang'), ask('pid')]) {
    await expect(open).rejects.toThrow('no answer to hang in 0 s - the process is stopped');
  }
  expect(gone.mock.calls).toEqual([['no answer', expect.stringContaining('hang')]]);
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});

it('times a short question behind a long one from its own turn', async () => {
  const { ask } = start({ limitMs: (_, { ms }: { ms?: number }) => (ms === 1 ? 30_000 : 50) });
  const answers = [ask('wait', { ms: 1 }), ask('wait', { ms: 300 })];
  expect(await Promise.all(answers)).toEqual([1, 300]);
});

it('hands over what it writes, and ends when it is stopped', async () => {
  const lines: string[] = [];
  const told: unknown[] = [];
  const { ask, stop, running } = start({ wrote: (line) => lines.push(line), told: (message) => told.push(message) });
  const pid = await ask('pid');
  await ask('write', { text: 'ggml: out of memory\nno graphics card' });
  await vi.waitFor(() => expect(lines).toEqual(['ggml: out of memory', 'no graphics card']));
  expect(told).toEqual([{ ready: true, pid }]);
  const open = ask('wait', { ms: 60_000 });
  stop();
  await expect(open).rejects.toThrow('stopped');
  expect(running()).toBe(false);
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});
