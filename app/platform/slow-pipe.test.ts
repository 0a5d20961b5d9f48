import { writeSync } from 'node:fs';
import { afterEach, expect, it, vi } from 'vitest';
import { createSlowPipe } from './slow-pipe';
import { createSoundServer } from './sound-server';

afterEach(() => {
  vi.useRealTimers();
});

it('takes what a program writes a few times a second', () => {
  vi.useFakeTimers();
  const heard: string[] = [];
  const pipe = createSlowPipe(100, (bytes) => heard.push(`${bytes}`));
  for (const bit of '0123456789') {
    writeSync(pipe?.writer ?? -1, bit);
    vi.advanceTimersByTime(40);
  }
  writeSync(pipe?.writer ?? -1, 'end');
  pipe?.handedOver();
  pipe?.end();
  expect(heard).toEqual(['012', '34', '567', '89', 'end']);
});

/** Gives all that came, and the reason for the end. */
async function hear(command: string, script: string) {
  let all = '';
  const reason = await new Promise<string>((ended) =>
    createSoundServer().start(command, ['-c', script], {
      every: 100,
      heard(bytes) {
        all += bytes;
      },
      ended,
    }),
  );
  return { all, reason };
}

it.each([
  ['loses nothing of a program that ends', 'sh', 'one two', 'sh stopped (3)'],
  ['ends with a program that is not there', 'no-recorder', '', 'no-recorder is not on this computer'],
])('%s', async (_, command, all, reason) => {
  expect(await hear(command, 'printf "one "; sleep 0.2; printf two; exit 3')).toEqual({ all, reason });
});
