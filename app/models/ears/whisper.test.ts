/*
 * Checks the fallback between the builds of whisper.cpp and what an ear passes on to the library,
 * with a mocked `initWhisper` that fails at its first call and then works.
 */
import { expect, it, vi } from 'vitest';
import { loadWhisperEar } from './whisper';

const transcribeData = vi.fn(async (_: Int16Array, __?: object) => ({ text: ' olá ', language: 'pt' }));
const context = { isThere: () => true, release: async () => {}, transcribeData };

it('hears on the processor when the graphics card cannot, in the language and with the words told', async () => {
  const initWhisper = vi.fn().mockRejectedValueOnce(new Error('no libvulkan')).mockResolvedValue(context);
  const lines: string[] = [];
  const host = { whisper: { initWhisper } };
  const ear = await loadWhisperEar('model.bin', { host, threads: 6, log: (line) => lines.push(line) });
  expect(initWhisper.mock.calls).toEqual([
    [{ filePath: 'model.bin', useGpu: true }, 'vulkan'],
    [{ filePath: 'model.bin', useGpu: false }, 'default'],
  ]);
  expect(lines).toEqual(['whisper.cpp vulkan build not usable (no libvulkan)', 'whisper.cpp default build']);

  // Halves are cut towards zero: 0.5 * 32,767 = 16,383.5 becomes 16,383. Values beyond 1 stop at
  // the ends of the 16-bit range.
  const heard = await ear.hear(Float32Array.of(0.5, -0.5, 1.5, -1.5, 0), 'pt-BR', 'x'.repeat(2000));
  expect(heard).toEqual({ text: 'olá', lang: 'pt' });
  expect(transcribeData.mock.lastCall).toEqual([
    Int16Array.of(16_383, -16_384, 32_767, -32_768, 0),
    { language: 'pt', temperature: 0, maxThreads: 6, prompt: 'x'.repeat(600) },
  ]);
  // No language becomes `auto`, and an empty prompt leaves the key out altogether.
  await ear.hear(new Float32Array(1), '', '');
  expect(transcribeData.mock.lastCall?.[1]).toEqual({ language: 'auto', temperature: 0, maxThreads: 6 });
});
