import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { llamaModel } from '../../../dev/models/llama';
import type { ModelStatus } from '../../shared/models';
import type { Translation } from '..';
import { type BackendDevice, createModelHost } from '../hosts/model-host';
import { buildModelHost, writeFiles } from '../testing';
import { createTranslator } from './translator';

const MINUTE = 60_000;
const script = buildModelHost();
const CARD: BackendDevice = { type: 'gpu', deviceName: 'Card', maxMemorySize: 8e9 };

const installed: ModelStatus = { id: 'translate', bytes: 7, installed: true, downloading: null, error: null };
const earWith = (file: string) => ({
  status: () => ({ models: { fast: installed, exact: installed, max: installed, translate: installed } }),
  modelFile: vi.fn((): string | null => file),
});

/** A model that answers when it is told to. */
function start(devices: () => Promise<BackendDevice[]> = async () => [{ type: 'cpu' }, CARD]) {
  const asked: { text: string; answer(text: string): void; fail(why: string): void }[] = [];
  const card = { free: null as number | null, held: 0 };
  let run = 0;
  const loadModel = vi.fn(async () => {
    card.held += 1;
    const mine = run;
    return {
      isThere: () => mine === run,
      completion: ({ prompt }: { prompt: string }) =>
        new Promise<{ text: string }>((resolve, reject) => {
          const text = /\n\n\n(.*)<end_of_turn>\n<start_of_turn>model\n$/s.exec(prompt)?.[1] ?? 'no text';
          if (text === 'Hello.') resolve({ text });
          else asked.push({ text, answer: (said) => resolve({ text: said }), fail: (why) => reject(new Error(why)) });
        }),
      release: async () => {
        card.held -= 1;
      },
    };
  });
  const ear = earWith('model.gguf');
  const translator = createTranslator({
    logger: { info() {} },
    ear,
    host: { llama: { getBackendDevicesInfo: devices, loadModel } },
    freeVramNow: async () => card.free,
  });
  return {
    translator,
    ear,
    card,
    loadModel,
    crash: () => {
      card.held = 0;
      run += 1;
    },
    /** The next line that reaches the model. */
    next: async () => {
      await vi.waitFor(() => expect(asked).not.toHaveLength(0));
      const [line] = asked.splice(0, 1);
      if (!line) throw new Error('nothing was asked');
      return line;
    },
  };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('translates finished lines first, and of the drafts only the newest', async () => {
  const { translator, next } = start();
  const answers: string[] = [];
  const ask = (text: string, draft: boolean) =>
    translator.translate(text, 'en', 'de', { draft }).then((said) => answers.push(`${text}: ${said?.text ?? said}`));
  ask('first', false);
  ask('draft A', true);
  ask('final B', false);
  ask('draft C', true);
  ask('final D', false);
  expect(await translator.translate('Das ist gut ', 'auto', 'de-AT')).toEqual({
    text: 'Das ist gut',
    same: true,
    src: 'de',
    tgt: 'de',
    ms: 0,
  });
  for (const text of ['first', 'final B', 'final D', 'draft C']) {
    const line = await next();
    expect(line.text).toBe(text);
    expect(translator.idle()).toBe(false);
    line.answer(` ${text.toUpperCase()}<end_of_turn>`);
  }
  await vi.waitFor(() => expect(translator.idle()).toBe(true));
  expect(answers).toEqual([
    'draft A: null',
    'first: FIRST',
    'final B: FINAL B',
    'final D: FINAL D',
    'draft C: DRAFT C',
  ]);
});

it.each([
  ['', 'en', 'de'],
  ['Hello', 'en', 'xx'],
  ['Hello', 'en', ''],
  ['123 !!!', 'auto', 'de'],
])('has nothing to translate in "%s" from "%s" to "%s"', async (text, from, to) => {
  const { translator, loadModel } = start();
  expect(await translator.translate(text, from, to)).toBeNull();
  expect(loadModel).not.toHaveBeenCalled();
});

it('gives the memory back ten minutes after its last line, and never under a line', async () => {
  const { translator, next, card } = start();
  await translator.warm();
  await vi.advanceTimersByTimeAsync(9 * MINUTE);
  const long = translator.translate('a line', 'en', 'de');
  const line = await next();
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(translator.status().loaded).toBe(true);
  line.fail('out of memory');
  await expect(long).rejects.toThrow('out of memory');
  expect(translator.status().error).toBe('out of memory');
  await vi.advanceTimersByTimeAsync(10 * MINUTE - 1);
  expect(card.held).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(card.held).toBe(0);
  expect(translator.status().loaded).toBe(false);
});

it('waits until a card that another program fills has room again', async () => {
  const { translator, next, card } = start();
  card.free = 1_800_404_992;
  await expect(translator.translate('a line', 'en', 'de')).rejects.toThrow('the graphics card is busy (1.8 GB free)');
  expect(translator.status()).toMatchObject({ loaded: false, busy: { free: 1_800_404_992, need: 3_200_000_000 } });
  card.free = 4e9;
  const later = translator.translate('a line', 'en', 'de');
  (await next()).answer('eine Zeile');
  expect(await later).toMatchObject({ text: 'eine Zeile', src: 'en', tgt: 'de' } satisfies Partial<Translation>);
  expect(translator.status()).toMatchObject({ loaded: true, busy: null, error: null, gpuName: 'Card' });
});

it.each([
  ['has no card', async () => [{ type: 'cpu', maxMemorySize: 64e9 }]],
  ['has a small card only', async () => [{ type: 'gpu', maxMemorySize: 2e9 }]],
  ['cannot tell', () => Promise.reject(new Error('no libvulkan'))],
])('says so when this computer %s, and asks once', async (_, find) => {
  const devices = vi.fn(find);
  const { translator } = start(devices);
  expect(translator.status().gpu).toBeNull();
  for (let line = 0; line < 2; line++) {
    await expect(translator.translate('a line', 'en', 'de')).rejects.toThrow('no graphics card for the translator');
  }
  expect(translator.status().gpu).toBe(false);
  expect(devices).toHaveBeenCalledTimes(1);
});

it('loads anew after its process has died, also when that was in the middle of a load', async () => {
  const { translator, next, loadModel, crash, ear } = start();
  await translator.warm();
  crash();
  expect(translator.status().loaded).toBe(false);

  loadModel.mockImplementationOnce(async () => ({
    isThere: () => false,
    // It dies while it makes itself ready.
    completion: async () => {
      throw new Error('the process stopped (9)');
    },
    release: async () => {},
  }));
  await expect(translator.translate('a line', 'en', 'de')).rejects.toThrow('the model process stopped');
  const again = translator.translate('a line', 'en', 'de');
  (await next()).answer('eine Zeile');
  expect((await again)?.text).toBe('eine Zeile');
  expect(loadModel).toHaveBeenCalledTimes(3);

  crash();
  ear.modelFile.mockReturnValue(null);
  await expect(translator.translate('a line', 'en', 'de')).rejects.toThrow('the translator is not on this computer');
});

it('translates with the real library, again after that was killed in mid-line, and ends it after a quiet while', async () => {
  vi.useRealTimers();
  const files = writeFiles(mkdtempSync(path.join(tmpdir(), 'translator-')), { 'model.gguf': llamaModel() });
  const lines: string[] = [];
  const host = createModelHost({ name: 'translator', script, log: (line) => lines.push(line) });
  const { loadModel } = host.llama;
  const translator = createTranslator({
    logger: { info: (line) => lines.push(String(line)) },
    ear: earWith(files['model.gguf']),
    // Here the processor plays the card.
    host: {
      llama: { getBackendDevicesInfo: async () => [CARD], loadModel: (options) => loadModel(options, 'default') },
    },
    freeVramNow: async () => null,
  });
  try {
    const translate = () => translator.translate('Hello world.', 'en', 'de');
    expect(await translate()).toMatchObject({ text: 'Hallo Welt.', src: 'en', tgt: 'de' });
    const pid = Number(/up \(pid (\d+)/.exec(lines.join())?.[1]);
    process.kill(pid, 'SIGSTOP');
    const cut = translate();
    setTimeout(() => process.kill(pid, 'SIGKILL'), 20);
    await expect(cut).rejects.toThrow('the process stopped (SIGKILL)');
    expect(translator.status()).toMatchObject({ loaded: false, error: 'the process stopped (SIGKILL)' });
    expect(await translate()).toMatchObject({ text: 'Hallo Welt.' });

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await translate();
    vi.advanceTimersByTime(10 * MINUTE);
    await vi.waitFor(() => expect(translator.status().loaded).toBe(false), { interval: 10 });
    // With it goes all that the library took, once the process has told that it let go.
    const isOver = () => {
      vi.advanceTimersByTime(MINUTE);
      expect(host.running()).toBe(false);
    };
    await vi.waitFor(isOver, { interval: 10 });
  } finally {
    host.stop();
  }
});
