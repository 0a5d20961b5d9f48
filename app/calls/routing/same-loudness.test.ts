/*
 * Steps the generator by hand, answers its listing of sinks with made-up devices, and reads
 * beside() after each pass while neither mute nor volume is shared.
 */
import { expect, it } from 'vitest';
import type { SoundSteps } from '../../platform/sound-steps';
import { createSameLoudness } from './same-loudness';

/** On a server that has these outputs, and on which nothing may be changed. */
function follow(steps: SoundSteps<void>, sinks: object[]): void {
  let step = steps.next();
  while (!step.done) {
    expect(step.value).toEqual(['-f', 'json', 'list', 'sinks']);
    step = steps.next({ ok: true, stdout: JSON.stringify(sinks), stderr: '', error: null });
  }
}

it('tells how loud a voice beside the call has to be, where the person turns down the call alone', () => {
  const { begin, match, beside } = createSameLoudness('sink', 'ours');
  begin({ mute: false, volume: false });
  const speakers = { name: 'speakers', mute: false, volume: { mono: { value: 20_000 } } };
  const levels = [
    { volume: 65_536, mute: false },
    { volume: 32_768, mute: false },
    { volume: 32_768, mute: true },
  ].map(({ volume, mute }) => {
    follow(match('speakers'), [speakers, { name: 'ours', mute, volume: { left: { value: volume } } }]);
    return beside();
  });
  // Full volume gives 1. Half of it, 32768 of 65536, gives 0.5 cubed, which is 0.125. Muted gives
  // 0 at the same volume.
  expect(levels).toEqual([1, 0.125, 0]);
});
