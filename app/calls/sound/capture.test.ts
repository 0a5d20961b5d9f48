import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { SoundProgramOptions } from '../../platform/sound-server';
import type { HeardLine } from '../../shared/calls';
import type { PieceMeta } from '../hearing/ear-queue';
import { type CapturePorts, createCapture } from './capture';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A sound server that runs what it is told, and a capture that hears through it. */
async function start(ports: Partial<CapturePorts> = {}) {
  const programs: { command: string; source: string; isRunning: boolean; options: SoundProgramOptions }[] = [];
  const server = { output: 'speakers', changed: (_events: string) => {} };
  const logged: string[] = [];
  const lines: HeardLine[] = [];
  const capture = createCapture({
    recognize: async (_, { kind }) => ({ text: `a ${kind}.` }),
    detector: null,
    log: (line) => logged.push(line.replace('calls: ', '')),
    sound: {
      defaultSink: async () => server.output,
      // Like PipeWire, it takes recorders along to another output.
      follow: async () => (server.output === 'speakers' ? '' : `${server.output}.monitor`) as never,
      watch(changed) {
        server.changed = changed;
        return () => {};
      },
      start(command, parameters, options = {}) {
        const source = parameters.find((parameter) => /^--device=|^\{/.test(parameter)) ?? '';
        const program = { command, source: source.replace('--device=', ''), isRunning: true, options };
        programs.push(program);
        const stop = () => {
          program.isRunning = false;
        };
        return { pid: 1, isAlive: () => program.isRunning, write() {}, finish: stop, stop };
      },
    },
    ...ports,
  });
  capture.onLine((line) => lines.push(line));
  capture.start();
  await vi.advanceTimersByTimeAsync(0);
  const recorder = () => programs.findLast(({ isRunning }) => isRunning);
  return {
    capture,
    server,
    programs,
    recorder,
    logged,
    lines,
    end(reason: string, missing = false) {
      const program = recorder();
      if (program) program.isRunning = false;
      program?.options.ended?.(reason, missing);
    },
    /** As it comes from the recorder, a chunk each 60 ms. */
    async play(seconds: number, level = 0.2) {
      for (let at = 0; at < seconds * 16_000; at += 960) {
        const samples = Float32Array.from({ length: 960 }, (_, index) => (index % 2 ? level : -level));
        recorder()?.options.heard?.(Buffer.from(samples.buffer));
        await vi.advanceTimersByTimeAsync(60);
      }
    },
  };
}

describe('the recorder', () => {
  it('is the other one when the best is missing, or ends before it has heard anything', async () => {
    const missing = await start();
    missing.end('parec is not on this computer', true);
    expect(missing.capture.state()).toMatchObject({ on: true, recorder: 'pw-record', error: '' });
    missing.end('pw-record is not on this computer', true);
    expect(missing.capture.state()).toMatchObject({ on: true, recorder: '', error: 'no-recorder' });

    const broken = await start();
    broken.end('parec stopped (1)');
    expect(broken.recorder()).toMatchObject({ command: 'pw-record', source: '{ stream.capture.sink = true }' });
    broken.end('pw-record is not on this computer', true);
    expect(broken.capture.state().error).toBe('');
    await vi.advanceTimersByTimeAsync(1500);
    expect(broken.recorder()?.command).toBe('parec');
  });

  it('comes back after a sound server that restarts, but not for ever', async () => {
    const { play, end, recorder, programs, capture } = await start();
    await play(0.1);
    for (let death = 1; death <= 5; death++) {
      end('parec stopped (1)');
      expect(recorder()).toBeUndefined();
      await vi.advanceTimersByTimeAsync(1500);
      expect(recorder()?.command).toBe('parec');
    }
    end('parec stopped (1)');
    await vi.advanceTimersByTimeAsync(10_000);
    expect(capture.state()).toMatchObject({ on: true, recorder: '', error: 'recorder-died' });
    expect(programs).toHaveLength(6);
  });

  it('says that there is no sound server when none has ever answered', async () => {
    const { end, server, capture } = await start();
    server.output = '';
    for (let tries = 0; tries < 6; tries++) {
      end('parec stopped (1)');
      end('pw-record is not on this computer', true);
      await vi.advanceTimersByTimeAsync(1500);
    }
    expect(capture.state().error).toBe('no-recorder');
  });

  it('comes back each time in a call in which a headset drops out now and then', async () => {
    const { capture, end } = await start();
    for (let times = 0; times < 10; times++) {
      await vi.advanceTimersByTimeAsync(300_000);
      end('parec stopped (1)');
      await vi.advanceTimersByTimeAsync(2000);
    }
    expect(capture.state()).toMatchObject({ on: true, recorder: 'parec', error: '' });
  });

  it('follows the output that the person switches to, unless it has a source of its own', async () => {
    const { server, programs, capture, logged, recorder } = await start();
    const switchTo = async (output: string) => {
      server.output = output;
      for (let event = 0; event < 3; event++) server.changed("Event 'change' on server #4294967295\n");
      await vi.advanceTimersByTimeAsync(300);
    };
    await vi.advanceTimersByTimeAsync(0);
    await switchTo('speakers');
    server.changed("Event 'new' on sink-input #7\n");
    await vi.advanceTimersByTimeAsync(300);
    expect(programs).toHaveLength(1);
    await switchTo('headphones');
    expect(programs.map(({ isRunning }) => isRunning)).toEqual([false, true]);
    expect(logged.slice(1)).toEqual(['the output is now headphones (was speakers)', 'listening through parec']);

    capture.setDevice('murvo_call.monitor');
    capture.setDevice('murvo_call.monitor');
    await switchTo('murvo_call');
    expect(programs).toHaveLength(3);
    expect(recorder()?.source).toBe('murvo_call.monitor');
    // The output comes back only after it: that is a switch too.
    capture.setDevice('');
    await switchTo('headphones');
    expect(programs).toHaveLength(5);
    expect(recorder()?.source).toBe('headphones.monitor');
  });

  it('takes samples that come in parts or are none', async () => {
    const levels: number[] = [];
    const { recorder, capture } = await start();
    capture.onLevel((level) => levels.push(level));
    const bytes = Buffer.from(Float32Array.from({ length: 480 }, (_, at) => [Number.NaN, 2, -3][at % 3] ?? 0).buffer);
    recorder()?.options.heard?.(bytes.subarray(0, 6));
    vi.advanceTimersByTime(80);
    recorder()?.options.heard?.(bytes.subarray(6));
    expect(capture.state().seconds).toBe(0.03);
    expect(levels).toEqual([0, 1]);
  });
});

describe('the lines', () => {
  it('show words while they are said, and the whole at the end', async () => {
    const { play, lines, capture } = await start();
    await play(1.5);
    expect(capture.state()).toMatchObject({ on: true, talking: true, quietS: 0 });
    await play(0.6, 0);
    expect(lines.map(({ id, text, draft }) => [id, text, draft])).toEqual([
      [1, 'a draft.', true],
      [1, 'a draft.', true],
      [1, 'a final.', false],
    ]);
    expect(capture.state().talking).toBe(false);
  });

  it('wait while the person dictates, but not for ever', async () => {
    let held = true;
    const { play, lines, capture } = await start({ held: () => held });
    await play(1);
    await play(0.6, 0);
    expect(lines).toEqual([]);
    expect(capture.idle()).toBe(false);
    held = false;
    await vi.advanceTimersByTimeAsync(200);
    expect(lines).toHaveLength(1);

    held = true;
    await play(1);
    await play(20, 0);
    expect(lines).toHaveLength(2);
  });

  it('come for what was being said at the stop, and tell of what could not be heard', async () => {
    const heard: PieceMeta[] = [];
    const { play, lines, capture, logged, recorder } = await start({
      drafts: false,
      async recognize(_, meta) {
        heard.push(meta);
        if (meta.id === 1) throw new Error('no model');
        return { text: ' so  we… ' };
      },
    });
    const pieces: unknown[] = [];
    capture.onAudio(({ id, samples }) => pieces.push([id, samples?.length]));
    await play(8.1);
    capture.stop();
    expect(recorder()).toBeUndefined();
    await vi.advanceTimersByTimeAsync(0);
    expect(heard.map(({ kind, cont }) => [kind, cont])).toEqual([
      ['final', true],
      ['final', false],
    ]);
    expect(lines).toEqual([
      expect.objectContaining({ id: 1, text: '', draft: false, failed: true }),
      expect.objectContaining({ id: 2, text: 'so we…', draft: false, cont: false }),
    ]);
    expect(pieces).toEqual([
      [1, undefined],
      [2, expect.any(Number)],
    ]);
    expect(logged).toContain('the ear could not hear a final (no model)');
  });

  it('come by loudness when the detector fails', async () => {
    const accept = async () => {
      throw new Error('gone');
    };
    const { play, lines } = await start({ drafts: false, detector: { accept, async rest() {} } });
    await play(1);
    await play(0.6, 0);
    expect(lines).toHaveLength(1);
  });

  it('have no full stop where the voice went on', async () => {
    const { play, lines } = await start({ drafts: false });
    await play(8.1);
    expect(lines).toEqual([expect.objectContaining({ text: 'a final', cont: true })]);
  });
});
