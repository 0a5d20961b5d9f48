/*
 * Checks how names and memory are read from what the system and `nvidia-smi` tell, and when that
 * tool is run at all. `run` is mocked, so no graphics card is needed.
 */
import { expect, it, vi } from 'vitest';
import type { RunResult } from '../platform/contract';
import { createGpuFree } from './gpu-free';
import { createHardware, readCard, tidyProcessor } from './hardware';

const answer = (stdout: string, ok = true): RunResult => ({ ok, stdout, stderr: '', error: ok ? null : 'failed' });

it.each([
  ['12th Gen Intel(R) Core(TM) i5-12400F', 'Intel Core i5-12400F'],
  ['Intel(R) Core(TM) i7-8700 CPU @ 3.20GHz', 'Intel Core i7-8700'],
  ['AMD Ryzen 7  7840U w/ Radeon 780M Graphics', 'AMD Ryzen 7 7840U w/ Radeon 780M Graphics'],
])('calls the processor "%s" by its name', (told, name) => expect(tidyProcessor(told)).toBe(name));

// 8188 / 1024 is 7.996, rounded to 8. Only the first card counts, and memory that is not a number
// becomes 0.
it.each([
  ['NVIDIA GeForce RTX 4060 Ti, 8188\nNVIDIA GeForce GTX 1080, 8192\n', { name: 'NVIDIA RTX 4060 Ti', gb: 8 }],
  ['Quadro T500, [N/A]', { name: 'Quadro T500', gb: 0 }],
  ['', null],
])('reads the graphics card of %j', (told, card) => expect(readCard(told)).toEqual(card));

it('asks for the card once, and tells when it is known', async () => {
  const run = vi.fn(async () => answer('NVIDIA RTX, 12288'));
  const changed = vi.fn();
  const { hardware, findCard } = createHardware({ run, changed });
  expect(hardware()).toMatchObject({ cores: expect.any(Number), gpu: null });
  // Reading the hardware must not start the tool; only `findCard` does.
  expect(run).not.toHaveBeenCalled();
  findCard();
  findCard();
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1));
  expect([run.mock.calls.length, hardware().gpu]).toEqual([1, { name: 'NVIDIA RTX', gb: 12 }]);
});

it('knows how much memory of the card is free, and for how long that holds', async () => {
  // Only the clock is faked, so promises go on as usual.
  vi.useFakeTimers({ toFake: ['performance'] });
  const run = vi.fn(async () => answer('7012\n'));
  const { freeVram, freeVramNow } = createGpuFree(run);
  expect(freeVram()).toBeNull();
  // The reading before has already set off a question, and these two join it: one run for all
  // three.
  expect(await Promise.all([freeVramNow(), freeVramNow()])).toEqual([7_352_614_912, 7_352_614_912]);
  expect([freeVram(), run.mock.calls.length]).toEqual([7_352_614_912, 1]);

  // 1500 ms lies between the two limits: too old for `freeVramNow`, which asks again, but still
  // good for `freeVram`. Within the array, `freeVram` is read first and so still gets the old
  // value, before the failed run turns it into null.
  vi.advanceTimersByTime(1500);
  run.mockImplementation(async () => answer('7012', false));
  expect([freeVram(), await freeVramNow(), run.mock.calls.length]).toEqual([7_352_614_912, null, 2]);
  vi.useRealTimers();
});
