import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { SlowCall } from '../shell/contract';
import { afterStart, keepOutOfSwap } from './after-start';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function setup(token: string | null) {
  vi.useFakeTimers();
  vi.stubEnv('MURVO_KEEP_MEMORY', '0');
  const loop = vi.spyOn(performance, 'eventLoopUtilization');
  const beat = (active: number, idle: number) => {
    loop.mockReturnValue({ active, idle, utilization: 0 });
    vi.advanceTimersByTime(1000);
  };
  loop.mockReturnValue({ active: 5, idle: 1000, utilization: 0 });
  const lines: string[] = [];
  const done: string[] = [];
  const log = (line: unknown) => lines.push(String(line));
  let slow: (call: SlowCall) => void = () => {};
  afterStart({
    logger: { info: log, warn: log },
    app: {
      onSlowCall(listener) {
        slow = listener;
        return () => {};
      },
    },
    session: { token: () => token },
    warmLocal: () => done.push('local'),
    warmCleaner() {
      done.push('cleaner');
      throw new Error('no patterns');
    },
    hasCallSoundLeft: () => false,
    clearCallSound: () => done.push('sound'),
  });
  return { lines, done, slow, beat };
}

it.each([
  ['token', ['cleaner', 'sound', 'local']],
  [null, ['cleaner', 'sound']],
])('does the slow first things ahead, and fails without a trace (signed in: %s)', (token, expected) => {
  const { lines, done } = setup(token);
  vi.advanceTimersByTime(20_000);
  expect(done).toEqual(expected);
  expect(lines).toEqual([]);
});

it('tells of moments in which everything waited', () => {
  const { lines, slow, beat } = setup(null);
  // Much to do, yet everybody had their turn; then one long hold; a short one; and a computer that was busy elsewhere.
  beat(1004, 0);
  beat(1400, 500);
  beat(900, 700);
  beat(10, 2700);
  slow({ kind: 'window', operation: 'dragFile', milliseconds: 4000 });
  slow({ kind: 'clipboard', operation: 'readClipboard', milliseconds: 340 });
  expect(lines).toEqual([
    'main process: held for 1400 ms (the key, the pill and the windows waited)',
    'main process: held for 1710 ms (the key, the pill and the windows waited)',
    'slow window-system call: clipboard.readClipboard took 340 ms',
  ]);
});

it.each([
  ['app-gnome-murvo-4711.scope', '0', 'memory: app-gnome-murvo-4711.scope kept out of the swap'],
  ['app-Murvo-1.scope', '4', 'memory: app-Murvo-1.scope left to the system (systemctl 4)'],
  ['app-Murvo-1.scope', null, 'memory: no systemctl - left to the system'],
  ['vte-spawn-1.scope', '0', "memory: not in a scope of Murvo's own (vte-spawn-1.scope) - left to the system"],
  ['', '0', "memory: not in a scope of Murvo's own (none) - left to the system"],
])('keeps the memory of its own scope "%s" (%s)', async (unit, status, expected) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'murvo-hooks-'));
  const groups = path.join(folder, 'cgroup');
  writeFileSync(groups, `12:pids:/x\n0::/user.slice/${unit}\n`);
  const command = 'test "$*" = "--user set-property --runtime $4 MemorySwapMax=0 MemoryLow=700M" || exit 99';
  if (status) writeFileSync(path.join(folder, 'systemctl'), `#!/bin/sh\n${command}\nexit ${status}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', folder);
  const lines: unknown[] = [];
  keepOutOfSwap({ info: (line) => lines.push(line) }, groups);
  await expect.poll(() => lines).toEqual([expected]);
  rmSync(folder, { recursive: true });
});
