import { expect, it } from 'vitest';
import { createScene, type Show } from './scene';

const idle: Show = { mode: 'idle', typing: false, stirred: false, calm: false };
const live: Show = { ...idle, mode: 'live' };

function run(scene: ReturnType<typeof createScene>, show: Show, ms: number, frames: number, level = 0) {
  for (let frame = 1; frame <= frames; frame++) scene.step(ms / frames, (ms / frames) * frame, show, level);
}

it('moves equally fast on every display, and comes to an end', () => {
  const after = (frames: number) => {
    const scene = createScene();
    run(scene, live, 250, frames);
    return scene.lights.ribbon;
  };
  expect(after(8)).toBeCloseTo(after(30), 2);
  const scene = createScene();
  run(scene, live, 1000, 60);
  expect(scene.isSettled(idle)).toBe(false);
  run(scene, idle, 3000, 90);
  expect(scene.isSettled(idle)).toBe(true);
});

it('leaves no trace of a voice in the picture of a window that nobody sees', () => {
  const scene = createScene();
  run(scene, live, 1000, 60, 0.9);
  expect([scene.voice.at(0.5, 0) > 0.5, scene.level() > 0.5]).toEqual([true, true]);
  scene.rest(idle);
  expect([scene.lights.ribbon, scene.voice.at(0.5, 0), scene.level()]).toEqual([0, 0, 0]);
});
