import { expect, it } from 'vitest';
import { createSoundServer } from './sound-server';

/** Gives what came at a time, and the reason for the end. */
async function hear(command: string, script: string) {
  const chunks: string[] = [];
  const reason = await new Promise<string>((ended) =>
    createSoundServer().start(command, ['-c', script], {
      every: 100,
      heard: (bytes) => chunks.push(`${bytes}`),
      ended,
    }),
  );
  return { chunks, reason };
}

it('takes all that a program writes, a few times a second', async () => {
  const began = performance.now();
  const { chunks, reason } = await hear('sh', 'for bit in $(seq 100 199); do echo $bit; sleep 0.004; done; exit 3');
  expect(reason).toBe('sh stopped (3)');
  expect(chunks.join('').split('\n')).toEqual([...Array.from({ length: 100 }, (_, index) => `${index + 100}`), '']);
  expect(chunks.length).toBeGreaterThan(2);
  // However slow the computer is.
  expect(chunks.length).toBeLessThan((performance.now() - began) / 100 + 2);
});

it('ends with a program that is not there', async () => {
  expect(await hear('no-recorder', '')).toEqual({ chunks: [], reason: 'no-recorder is not on this computer' });
});
