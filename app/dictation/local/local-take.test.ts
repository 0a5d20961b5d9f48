import { describe, expect, it, vi } from 'vitest';
import { RATE } from '../../shared/sound';
import { create, type Recognize } from './local-take';

const VOICE = 0.2;

/** Each stretch of sound is a level and its seconds; a frame's sine would change nothing. */
function play(take: ReturnType<typeof create>, ...stretches: [level: number, seconds: number][]) {
  for (const [level, seconds] of stretches) {
    const samples = new Float32Array(Math.round(seconds * RATE)).fill(level);
    for (let at = 0; at < samples.length; at += 1600) take.push(samples.subarray(at, at + 1600));
  }
}

const settle = () => new Promise((resolve) => setImmediate(resolve));
const seconds = (samples: Float32Array) => Number((samples.length / RATE).toFixed(2));

/** Hears how long each piece was. */
const measuring = () => vi.fn<Recognize>(async (samples) => ({ text: ` ${seconds(samples)}  s `, ms: 10 }));

describe('a local take', () => {
  it('hears nothing in silence', async () => {
    const ear = measuring();
    const take = create(ear);
    play(take, [0, 3]);
    take.up();
    expect(await take.finish()).toMatchObject({ text: '', pieces: 0, seconds: 3 });
    expect(ear).not.toHaveBeenCalled();
  });

  it('guesses at a short pause, and need not hear again what the guess holds', async () => {
    const ear = measuring();
    const take = create(ear);
    play(take, [VOICE, 6], [0, 0.3]);
    await settle();
    expect(ear).toHaveBeenCalledTimes(1);
    play(take, [0, 0.5], [VOICE, 1.02], [0, 0.3]);
    await settle();
    take.up();
    // The first piece ends 0.27 s into its pause; the second guess reaches 0.15 s past the voice.
    expect(await take.finish()).toMatchObject({ text: '6.15 s 1.71 s', pieces: 2, earMs: 20 });
    expect(ear).toHaveBeenCalledTimes(2);
  });

  it('hears the end at once when the person has talked past a guess', async () => {
    let hearGuess = () => {};
    const ear = vi.fn<Recognize>(async () => ({ text: 'all of it', ms: 1 }));
    ear.mockImplementationOnce(
      () =>
        new Promise((resolve) => {
          hearGuess = () => resolve({ text: 'half of it', ms: 1 });
        }),
    );
    const take = create(ear);
    play(take, [VOICE, 2], [0, 0.3], [VOICE, 1]);
    await settle();
    expect(await take.finish()).toMatchObject({ text: 'all of it', pieces: 1 });
    hearGuess();
  });

  it('waits for a breath when somebody talks on and on', async () => {
    const ear = measuring();
    const take = create(ear);
    for (let breath = 0; breath < 10; breath++) play(take, [VOICE, 2.7], [0, 0.3]);
    const { text } = await take.finish();
    expect(text).toMatch(/^29\.\d+ s$/);
  });

  it('fails with a piece, still has every sample, and hears only what is missing again', async () => {
    const ear = measuring();
    const take = create(ear);
    play(take, [VOICE, 6], [0, 1]);
    await settle();
    ear.mockRejectedValueOnce(new Error('the process stopped'));
    play(take, [VOICE, 40], [0, 1], [VOICE, 2]);
    await expect(take.finish()).rejects.toThrow('the process stopped');
    play(take, [VOICE, 1]);
    expect(seconds(take.samples())).toBe(50);
    const before = ear.mock.calls.length;
    expect(await take.finish(true)).toMatchObject({ pieces: 3, seconds: 50 });
    expect(ear).toHaveBeenCalledTimes(before + 1);
  });
});
