/*
 * Runs the local ear against real files, a real model process and a service that serves the test
 * models. Each test gets its own service, user folder and log, then creates an ear from a
 * catalogue that the service hands out. The first group follows downloads from the first byte to
 * removal, with cancelling, damage and missing folders. The second asks for hearings and looks at
 * their order, their lanes, and what is left after a process or a file is broken. The helpers work
 * on the ear created last.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { RunningService } from '../../dev/service/service';
import { endServicesAfterEach, startService } from '../../dev/service/testing';
import { run } from '../platform/run';
import { type EarStatus, type ModelTier, NOT_PUBLISHED } from '../shared/models';
import type { Recognition } from '.';
import type { Catalogue } from './catalogue';
import builtIn from './catalogue.json';
import { createLocalEar, type LocalEar } from './local-ear';
import { buildModelHost } from './testing';

const script = buildModelHost();
endServicesAfterEach();

let service: RunningService;
let userData: string;
let lines: string[];
let ear: LocalEar;
beforeEach(async () => {
  ({ service } = await startService());
  userData = mkdtempSync(path.join(tmpdir(), 'ear-'));
  lines = [];
});
// Takes the models of the last ear away, whichever of them the test had. A removal that fails must
// not fail the test.
afterEach(async () => {
  for (const tier of ['fast', 'exact', 'max']) await ear.remove(tier).catch(() => {});
});

/**
 * Replaces the shared ear, so a second call within a test stands for a fresh start over the same
 * folder, unless another is given. Both ears write to the same log lines.
 */
const create = (catalogue: Catalogue, folder = userData) => {
  const log = (line: unknown) => void lines.push(String(line));
  ear = createLocalEar({ catalogue, userData: folder, logger: { info: log, warn: log }, script, run });
  return ear;
};
/**
 * The files of pace 0 are asked for under "/models/0/", which is how the tests below find their
 * requests.
 */
const readCatalogue = async (pace = 0): Promise<Catalogue> =>
  (await fetch(`${service.url}/models/catalogue.json?pace=${pace}`)).json() as Promise<Catalogue>;
const withModels = async (...tiers: ModelTier[]) => {
  create(await readCatalogue());
  for (const tier of tiers) expect((await ear.download(tier)).models[tier]).toMatchObject({ installed: true });
  return ear;
};

/**
 * One second at 16 kHz, hence the `seconds: 1` expected below: a tone of about 255 Hz at a third
 * of full loudness.
 */
const sound = Float32Array.from({ length: 16_000 }, (_, index) => Math.sin(index / 10) / 3);
const hear = (options: Partial<Recognition>, samples = sound) =>
  ear.recognize(samples, { tier: '', language: '', prompt: '', ...options });
const folderOf = (tier: ModelTier) => path.join(userData, 'models', ear.status().models[tier].id);
/**
 * A process started again logs a new pid, so the last one found counts. A host must have come up
 * before this is called.
 */
const killHost = (name: string) => {
  const up = new RegExp(`«${name}»: up \\(pid (\\d+)`);
  const pid = lines.map((line) => up.exec(line)?.[1]).findLast(Boolean);
  process.kill(Number(pid), 'SIGKILL');
};

describe('the models of this computer', () => {
  it('come down, hear, and go', async () => {
    const told: EarStatus[] = [];
    create(await readCatalogue(3000)).onChange((status) => told.push(status));
    // The second request joins the first: it is answered at once with the status so far, and the
    // file is fetched only once.
    const [first, second] = [ear.download('exact'), ear.download('exact')];
    expect((await second).models.exact).toMatchObject({ installed: false, downloading: { done: 0, total: 3_719_327 } });
    expect((await first).models.exact).toMatchObject({ installed: true, downloading: null, error: null });
    expect(service.control.find('/models/*/exact.bin')).toHaveLength(1);
    const steps = told.map(({ models }) => models.exact.downloading?.done ?? -1);
    expect(steps.length).toBeGreaterThan(4);
    // Progress may only grow, and -1, for no download, comes last. Steps of 0, 5, 3, -1 would
    // fail, because sorting turns them into 0, 3, 5, -1.
    expect(steps).toEqual([...steps.slice(0, -1).sort((one, other) => one - other), -1]);

    const heard = await hear({ tier: 'exact', language: 'en-GB' });
    expect(heard).toMatchObject({ text: 'hello from the test model.', seconds: 1, tier: 'exact', lang: 'en' });
    expect(told.at(-1)).toMatchObject({
      loaded: true,
      loadedTier: 'exact',
      models: { exact: { last: { seconds: 1 } } },
    });
    expect(ear.modelFile('exact')).toBe(path.join(folderOf('exact'), 'exact.bin'));

    // Removal is asked for while the hearing is still under way, and has to wait for it: the text
    // arrives all the same.
    const [during, after] = await Promise.all([hear({ tier: 'exact' }), ear.remove('exact')]);
    expect([during.text, after.loaded, after.models.exact.installed]).toEqual([heard.text, false, false]);
    expect(existsSync(folderOf('exact'))).toBe(false);
    await expect(hear({ tier: 'exact' })).rejects.toThrow('the model is not on this computer');
  });

  it('keep what came when they are cancelled, and fetch the rest', async () => {
    create(await readCatalogue(2000));
    const coming = ear.download('exact');
    const part = path.join(folderOf('exact'), 'exact.bin.part');
    // Until the part exists the read throws, and `waitFor` tries again. 300,000 of 3,719,327 bytes
    // leave plenty to cancel.
    await vi.waitFor(() => expect(readFileSync(part).length).toBeGreaterThan(300_000));
    ear.cancel('exact');
    expect((await coming).models.exact).toMatchObject({ downloading: null, error: null, installed: false });
    // Measured only after the cancelled download has settled, so that the length no longer
    // changes. The next request has to begin at exactly this byte.
    const there = readFileSync(part).length;

    create(await readCatalogue());
    expect((await ear.download('exact')).models.exact.installed).toBe(true);
    expect(service.control.find('/models/0/exact.bin')[0]?.headers.range).toBe(`bytes=${there}-`);
  });

  it('are not fetched where nobody could check them', async () => {
    // This download resolves rather than rejects: the reason is in the status, and not even a
    // folder is made.
    const { models } = await create(builtIn).download('fast');
    expect(models.fast).toMatchObject({ error: NOT_PUBLISHED, downloading: null, bytes: 670_478_772 });
    expect(existsSync(folderOf('fast'))).toBe(false);
  });

  it.each([
    ['a full disk', () => symlinkSync('/dev/full', path.join(folderOf('fast'), 'tokens.txt.part')), /ENOSPC/],
    ['a digest that differs', () => {}, /^checksum mismatch for tokens.txt$/],
  ])('tell of %s, and try again when asked', async (_, prepare, error) => {
    const catalogue = await readCatalogue();
    const wrong = { ...catalogue, fast: { ...catalogue.fast } };
    wrong.fast.files = catalogue.fast.files.map((file) => ({ ...file, sha256: '0'.repeat(64) }));
    create(wrong);
    // The ear has to be created first, because `folderOf` asks its status, and the link in
    // `prepare` needs the folder to exist. Writing to /dev/full fails with ENOSPC, so that case
    // ends before any digest is compared.
    mkdirSync(folderOf('fast'), { recursive: true });
    prepare();
    const { models } = await ear.download('fast');
    expect(models.fast).toMatchObject({ error: expect.stringMatching(error), downloading: null, installed: false });
  });

  it('tell when there is no folder for them', async () => {
    const file = path.join(userData, 'file');
    writeFileSync(file, '');
    const told = vi.fn();
    create(await readCatalogue(), file).onChange(told);
    // Without a folder the promise itself rejects, unlike a failed fetch, and the listeners are
    // told as well.
    await expect(ear.download('fast')).rejects.toThrow('ENOTDIR');
    expect(told).toHaveBeenLastCalledWith(expect.objectContaining({ error: expect.stringContaining('ENOTDIR') }));
  });

  it('count as there only when they are whole and were checked', async () => {
    await withModels('fast');
    truncateSync(path.join(folderOf('fast'), 'joiner.int8.onnx'), 100);
    expect(ear.status().installed).toBe(false);
    await ear.download('fast');
    // Five requests in all: four for the files of the model, and one more for the file that was
    // cut short.
    expect(service.control.find('/models/0/*')).toHaveLength(5);

    const ready = folderOf('fast');
    // The new ear's own folder is empty, so a model can count as installed only through this
    // variable. Removing it leaves that folder as it was.
    vi.stubEnv('MURVO_LOCAL_MODEL_DIR', ready);
    create(await readCatalogue(), mkdtempSync(path.join(tmpdir(), 'ear-')));
    expect((await ear.remove('fast')).installed).toBe(true);
    vi.unstubAllEnvs();
  });
});

describe('hearing on this computer', () => {
  it('has one model in memory, and hears everything in the order asked', async () => {
    await withModels('fast', 'exact');
    const order: (string | null)[] = [];
    const tiers = ['fast', 'exact', 'exact', 'fast'];
    // All four are asked before any is answered. `order` then gets a pair for each: the tier that
    // answered, and the one in memory at that moment.
    const heard = tiers.map((tier) =>
      hear({ tier }).then(({ tier, text }) => {
        order.push(tier, ear.status().loadedTier);
        return text;
      }),
    );
    ear.warm('exact');
    expect(await Promise.all(heard)).toEqual(tiers.map(() => 'hello from the test model.'));
    expect(order).toEqual(['fast', 'fast', 'exact', 'exact', 'exact', 'exact', 'fast', 'fast']);
    // From fast to exact and back to fast makes two changes. The two hearings by "exact" in a row
    // share one loading.
    expect(lines.filter((line) => line.includes('let go after a quiet while'))).toHaveLength(2);
    await expect(hear({ tier: 'translate' })).rejects.toThrow('not an ear');
  });

  it('hears calls beside the dictations', async () => {
    await withModels('fast');
    const told = vi.fn();
    // Listens only from here on, since the download before it reports its steps too.
    ear.onChange(told);
    ear.warm('fast', { lane: 'calls' });
    const heard = await hear({ lane: 'calls' });
    expect(heard).toMatchObject({ text: 'hello from the test model.', lane: 'calls' });
    expect(ear.status()).toMatchObject({ loaded: false, last: null });
    expect(told).not.toHaveBeenCalled();
  });

  it('loses a hearing and nothing else when the process of the model is killed', async () => {
    await withModels('exact');
    // Has the model loaded and its pid logged, so that the next hearing is already at work when
    // the process is killed.
    await hear({ tier: 'exact' });
    // A minute of sound keeps the model busy well beyond the 50 ms before the kill.
    const hearing = hear({ tier: 'exact' }, new Float32Array(16_000 * 60));
    // The expectation is attached before the kill, or the rejection could come while nobody
    // handles it.
    const lost = expect(hearing).rejects.toThrow('the process stopped (SIGKILL)');
    await new Promise((resolve) => setTimeout(resolve, 50));
    killHost('whisper');
    await lost;
    expect(ear.status().loaded).toBe(false);
    expect((await hear({ tier: 'exact' })).text).toContain('hello');
  });

  it.each<[ModelTier, string, RegExp]>([
    ['fast', 'tokens.txt', /the list of tokens is damaged/],
    ['fast', 'encoder.int8.onnx', /./],
    ['exact', 'exact.bin', /whisper.cpp could not start/],
  ])('fails with a damaged file of the model "%s" (%s), and works once it is whole', async (tier, name, reason) => {
    await withModels(tier);
    const file = path.join(folderOf(tier), name);
    const whole = readFileSync(file);
    // The length stays the same, so the file still passes as installed and the damage shows only
    // when the model is loaded.
    writeFileSync(file, Buffer.alloc(whole.length, 'x'));
    await expect(hear({ tier })).rejects.toThrow(reason);
    expect(ear.status().loaded).toBe(false);
    writeFileSync(file, whole);
    // Whole again, the file is enough: no new download and no new ear are needed after the
    // failure.
    expect((await hear({ tier })).text).toContain('hello');
  });
});
