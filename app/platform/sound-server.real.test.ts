import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { hasBinary } from './run';
import { createSoundServer } from './sound-server';
import { askList, askModules, load, sure } from './sound-steps';

const sound = createSoundServer();

afterEach(() => vi.unstubAllEnvs());

it('reads the answers on a desktop of any language', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'pactl-'));
  // As the real one writes numbers and events in German.
  const script = `#!/bin/sh
    [ "$LC_ALL" = C ] && number=0.00 event="Event 'new' on server" || number=0,00 event="Ereignis »neu« auf Server"
    [ "$1" = subscribe ] && echo "$event" || echo "[{\\"balance\\":$number}]"`;
  writeFileSync(path.join(folder, 'pactl'), script, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  vi.stubEnv('LC_ALL', 'de_DE.UTF-8');
  expect(await sound.list('sinks')).toEqual([{ balance: 0 }]);
  expect(await new Promise((heard) => sound.watch(heard))).toBe("Event 'new' on server\n");
});

it('waits at the quit for a server that is slow, but not for one that hangs', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'pactl-'));
  writeFileSync(path.join(folder, 'pactl'), '#!/bin/sh\nexec sleep "$1"', { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  const answered = sound.followNow(
    (function* () {
      const all: boolean[] = [];
      for (const seconds of ['0.8', '0.8', '0.8', '60', '0']) all.push((yield [seconds]).ok);
      return all;
    })(),
  );
  expect(answered).toEqual([true, true, true, false, false]);
}, 8000);

it('tells no answer from an empty one, and asks again for what matters', async () => {
  const answers = ['', 'Connection refused', '[]'];
  const run = vi.fn(async () => ({ ok: true, stdout: answers.shift() ?? '', stderr: '', error: null }));
  const { list, follow } = createSoundServer(run);
  expect(await list('short sinks')).toBeNull();
  expect(await follow(sure(() => askList('short sinks')))).toEqual([]);
  expect(await follow(sure(() => askList('short sinks')))).toBeNull();
  expect(run).toHaveBeenCalledTimes(6);
});

describe.skipIf(!hasBinary('pulseaudio'))('with a sound server', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'sound-'));
  let server: ChildProcess;
  beforeAll(async () => {
    const options = ['-n', '--daemonize=no', '--exit-idle-time=-1', '--disable-shm', '--use-pid-file=no'];
    const modules = ['-L', 'module-native-protocol-unix', '-L', 'module-null-sink sink_name=speakers'];
    const env = { ...process.env, XDG_RUNTIME_DIR: folder, HOME: folder };
    server = spawn('pulseaudio', [...options, '--log-level=error', ...modules], { env, stdio: 'ignore' });
    await vi.waitFor(async () => expect(await here(() => sound.info())).not.toBeNull(), 5000);
  });
  afterAll(() => server.kill());

  const here = <Result>(work: () => Result): Result => {
    vi.stubEnv('XDG_RUNTIME_DIR', folder);
    vi.stubEnv('HOME', folder);
    return work();
  };

  it('makes an output, finds it everywhere, and takes it away', () =>
    here(async () => {
      const events: string[] = [];
      const stopWatching = sound.watch((text) => events.push(text));
      const { index } = await sound.follow(load('module-null-sink', 'sink_name=murvo_call', 'rate=48000'));
      expect(await sound.follow(askModules())).toContainEqual({
        index,
        name: 'module-null-sink',
        arguments: 'sink_name=murvo_call rate=48000',
      });
      expect((await sound.list('short sinks'))?.map(({ name }) => name)).toEqual(['speakers', 'murvo_call']);
      expect(await sound.defaultSink()).toBe('speakers');
      sound.followNow(
        (function* () {
          yield ['set-default-sink', 'murvo_call'];
          yield ['unload-module', `${index}`];
        })(),
      );
      await vi.waitFor(() => expect(events.join('')).toContain("'change' on server"), 5000);
      expect(await sound.list('short sinks')).toHaveLength(1);
      expect(await sound.follow(load('module-null-sink', 'rate=none'))).toMatchObject({ ok: false, index: null });
      stopWatching();
    }));

  it('records what it plays, until the server goes', () =>
    here(async () => {
      const form = ['--raw', '--format=s16le', '--rate=16000', '--channels=1', '--latency-msec=20'];
      let loudest = 0;
      let why = '';
      const recorder = sound.start('parec', ['--device=speakers.monitor', ...form], {
        heard(bytes) {
          for (let at = 0; at + 1 < bytes.length; at += 2) loudest = Math.max(loudest, bytes.readInt16LE(at));
        },
        ended: (reason) => {
          why = reason;
        },
      });
      const player = sound.start('pacat', ['--playback', '--device=speakers', ...form]);
      const voice = new Int16Array(8000).fill(12_000);
      await vi.waitFor(
        () => {
          player.write(new Uint8Array(voice.buffer));
          expect(loudest).toBeGreaterThan(11_000);
        },
        { timeout: 5000, interval: 100 },
      );

      server.kill();
      await vi.waitFor(() => expect([recorder.isAlive(), player.isAlive()]).toEqual([false, false]), 5000);
      expect(why).toMatch(/^parec stopped \(1\): .+/);
      player.write(new Uint8Array(2));
      expect(await sound.list('sinks')).toBeNull();
    }));
});

it('says that a recorder is missing', async () => {
  const ended = await new Promise((told) => sound.start('no-recorder', [], { ended: (...end) => told(end) }));
  expect(ended).toEqual(['no-recorder is not on this computer', true]);
});
