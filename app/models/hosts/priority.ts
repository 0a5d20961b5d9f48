import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import os from 'node:os';

const LOW_NICE = 10;

/** This process yields to every other program, with its disk as well: models are gigabytes. Later threads inherit it. */
export function yieldToOthers(): void {
  const threads = process.platform === 'linux' ? readdirSync('/proc/self/task') : [String(process.pid)];
  for (const thread of threads) {
    try {
      os.setPriority(Number(thread), LOW_NICE);
    } catch {
      // Then it stays as it was.
    }
  }
  if (process.platform === 'linux') spawnSync('ionice', ['-c2', '-n7', '-p', ...threads], { stdio: 'ignore' });
}
