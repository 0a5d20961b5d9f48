/*
 * Checks the shared clock against a simulated fast display: subscribers share frames, nothing is
 * scheduled while no one wants to draw, and a quicker rate cuts a slow wait short.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createClock } from './clock';

/** A display of 240 frames a second. */
const REFRESH_MS = 1000 / 240;
let frames: number;

beforeEach(() => {
  vi.useFakeTimers();
  frames = 0;
  // Frames are timeouts here, so advancing the fake timers drives them and `frames` counts those
  // really asked for.
  vi.stubGlobal('requestAnimationFrame', (draw: (time: number) => void) =>
    setTimeout(() => {
      frames++;
      draw(performance.now());
    }, REFRESH_MS),
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('draws everything in the same frames, as often as the quickest wants, and hardly asks for frames', () => {
  const clock = createClock();
  let speaking = 0;
  const drawn = { wave: 0, ribbon: 0 };
  clock.add(
    () => 30,
    () => drawn.wave++,
  );
  clock.add(
    () => speaking,
    () => drawn.ribbon++,
  );
  vi.advanceTimersByTime(1000);
  expect(drawn.wave).toBeGreaterThan(25);
  expect(drawn.wave).toBeLessThan(32);
  // For the display's beat alone.
  expect(frames).toBeLessThan(3);
  expect(drawn.ribbon).toBe(0);

  speaking = 60;
  // The clock does not watch rates by itself; without the kick it would notice the new one only at
  // its next planned frame.
  clock.kick();
  const before = drawn.wave;
  vi.advanceTimersByTime(1000);
  expect(drawn.ribbon).toBeGreaterThan(50);
  expect(drawn.ribbon).toBeLessThan(64);
  // The wave wants only 30, but every subscriber with a rate above zero is drawn in each frame
  // that runs.
  expect(drawn.wave - before).toBeGreaterThanOrEqual(drawn.ribbon);
});

it('sleeps while nobody wants to draw, and survives a drawing that fails', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const clock = createClock();
  let rate = 30;
  let drawn = 0;
  clock.add(
    () => rate,
    () => {
      drawn++;
      throw new Error('broken');
    },
  );
  vi.advanceTimersByTime(200);
  // Several draws prove that a throw neither escapes nor stops the planning of the next frame.
  expect(drawn).toBeGreaterThan(3);
  rate = 0;
  vi.advanceTimersByTime(200);
  // Simulated frames are timers as well, so zero means that neither a wait nor a frame is pending.
  expect(vi.getTimerCount()).toBe(0);
  const asleep = drawn;
  rate = 30;
  clock.kick();
  vi.advanceTimersByTime(100);
  expect(drawn).toBeGreaterThan(asleep);
});

it('does not keep the voice waiting for the next frame of something slow', () => {
  const clock = createClock();
  let speaking = 0;
  let drawn = 0;
  clock.add(
    () => 4,
    () => {},
  );
  clock.add(
    () => speaking,
    () => drawn++,
  );
  vi.advanceTimersByTime(1010);
  // At 4 a second frames lie 250 ms apart. The kick finds 60 above the rate of the pending wait,
  // drops that wait and asks for a frame at once.
  speaking = 60;
  clock.kick();
  vi.advanceTimersByTime(30);
  expect(drawn).toBeGreaterThan(0);
});
