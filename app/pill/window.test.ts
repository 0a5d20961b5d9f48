import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AgentCard } from '../shared/agents';
import { FULL_HD, SECOND, startPill } from './testing';
import { padded, placeOn } from './window';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe("the pill's place", () => {
  it.each([
    ['above the dock', { x: 0, y: 27, width: 1920, height: 1000 }, { x: 480, y: 517 }],
    ['on a display to the left', { x: -1280, y: 0, width: 1280, height: 1024 }, { x: -1120, y: 514 }],
    ['too narrow and too low a display', { x: 100, y: 50, width: 800, height: 400 }, { x: 100, y: 50 }],
  ])('%s', (_, area, corner) => {
    const size = { width: 960, height: 500 };
    expect(placeOn(area, size)).toEqual({ ...corner, ...size });
  });

  it('follows the pointer to another display at rest, and stays where a dictation began', () => {
    const pill = startPill();
    pill.world.displays = [FULL_HD, SECOND];
    const [left, right] = [480, 1920 + 480];
    pill.sendHud('recording');
    pill.movePointer({ x: 2000, y: 5 });
    pill.sendHud('processing');
    vi.advanceTimersByTime(1000);
    expect(pill.window.now.bounds.x).toBe(left);
    pill.sendHud('idle');
    vi.advanceTimersByTime(1000);
    expect(pill.window.now.bounds.x).toBe(right);
    pill.movePointer({ x: 5, y: 5 });
    expect(pill.window.now.bounds.x).toBe(left);
    pill.sendHud('processing');
    pill.movePointer({ x: 2000, y: 5 });
    pill.sendHud('recording');
    expect(pill.window.now.bounds.x).toBe(right);
  });
});

describe('the window cut to the pill', () => {
  it('lets clicks beside the pill through, whatever the page asks for', async () => {
    const pill = startPill();
    expect(pill.window.seen.shape).toEqual({ x: 444, y: 456, width: 72, height: 44 });
    for (const [request, shape] of [
      [
        { w: 200, h: 40 },
        { x: 362, y: 424, width: 236, height: 76 },
      ],
      [{}, { x: 452, y: 456, width: 56, height: 44 }],
      [
        { w: 5000, h: 5000 },
        { x: 0, y: 0, width: 960, height: 500 },
      ],
    ]) {
      await pill.call('size', request);
      expect(pill.window.seen.shape).toEqual(shape);
    }
    expect(pill.window.now.bounds).toMatchObject({ width: 960, height: 500 });
    // Its shadow is drawn, and takes none either. The resting line can be hit a little beside it.
    pill.sendHud('recording');
    await pill.call('size', { w: 200, h: 40 });
    expect(pill.window.seen.pressed).toEqual({ x: 380, y: 442, width: 200, height: 40 });
    pill.sendHud('idle');
    await pill.call('size', { w: 36, h: 8 });
    expect(pill.window.seen.pressed).toEqual({ x: 450, y: 465, width: 60, height: 26 });
  });

  it('leaves no black frame round it where nothing mixes windows', async () => {
    const pill = startPill();
    pill.world.composited = false;
    pill.window.emit('page-loaded');
    await pill.call('size', { w: 36, h: 8 });
    expect(pill.window.seen.shape).toEqual({ x: 462, y: 474, width: 36, height: 8 });
    expect(pill.shown()).toMatchObject({ flat: true });
  });

  it('has room for a state before the page hears of it', async () => {
    const pill = startPill();
    const widths: (number | undefined)[] = [];
    const { push } = pill.window.window;
    pill.window.window.push = (name, payload) => {
      widths.push(pill.window.seen.shape?.width);
      push(name, payload);
    };
    pill.sendHud('recording');
    await pill.call('size', { w: 300, h: 42, settled: 'listen' });
    await pill.call('size', { w: 36, h: 8, settled: 'idle' });
    pill.sendHud('recording');
    // 256 at first, then what the page had settled at; each with the page's margin and the padding.
    expect(widths).toEqual([271 + 36, 316 + 36]);
  });
});

it('is cut anew on Wayland only when a dictation begins and ends, and stays on the primary display', async () => {
  const pill = startPill({ platform: { id: 'linux', sessionType: () => 'wayland', floatOverlay() {} } });
  pill.world.displays = [FULL_HD, SECOND];
  pill.movePointer({ x: 2000, y: 5 });
  const widths: (number | undefined)[] = [];
  const say = async (...requests: object[]) => {
    for (const request of requests) {
      await pill.call('size', request);
      widths.push(pill.window.seen.shape?.width);
    }
  };
  pill.sendHud('recording');
  await say({ w: 271, h: 47 }, { w: 256, h: 42, settled: 'listen' });
  pill.sendHud('processing');
  await say({ w: 190, h: 38, settled: 'write' });
  pill.sendHud('idle');
  await say({ w: 202, h: 42 }, { w: 36, h: 8, settled: 'idle' });
  expect(widths).toEqual([384, 384, 384, 384, 72]);
  expect(pill.window.now.bounds).toEqual({ x: 480, y: 570, width: 960, height: 500 });
});

describe('the window that changes its size', () => {
  it('only grows during a dictation on macOS, and is tight again at rest', async () => {
    const pill = startPill({ platform: { id: 'darwin', sessionType: () => 'quartz', floatOverlay() {} } });
    const width = () => pill.window.now.bounds.width;
    await pill.call('size', { w: 36, h: 8 });
    expect(width()).toBe(120);
    pill.sendHud('recording');
    expect(width()).toBe(306);
    await pill.call('size', { w: 190, h: 38 });
    expect(width()).toBe(306);
    await pill.call('size', { w: 400, h: 38 });
    expect(width()).toBe(436);
    pill.sendHud('idle');
    await pill.call('size', { w: 36, h: 8 });
    expect(width()).toBe(120);
  });

  it('stays within its bounds', () => {
    expect(padded({ width: 0, height: 0 })).toEqual({ width: 120, height: 60 });
    expect(padded({ width: 5000, height: 5000 })).toEqual({ width: 1000, height: 500 });
  });
});

it('brings a page that died back, and shows it what is going on', () => {
  const pill = startPill();
  pill.sendHud('recording');
  vi.advanceTimersByTime(20_000);
  pill.window.emit('page-gone', { reason: 'crashed', code: 5 });
  expect(pill.window.seen.reloads).toBe(1);
  pill.window.emit('page-loaded');
  expect(pill.shown()?.state).toBe('recording');
  pill.window.emit('page-gone', { reason: 'crashed', code: 5 });
  expect(pill.window.seen.reloads).toBe(1);
});

it('gives a new page the open card before the state that shows it', () => {
  const card = { phase: 'answered' };
  const pill = startPill({ agents: { card: () => card as AgentCard, act: () => ({ ok: true }) } });
  pill.sendHud('agent');
  pill.window.seen.pushed.length = 0;
  pill.window.emit('page-loaded');
  const [first, second] = pill.window.seen.pushed;
  expect([first, second]).toMatchObject([{ payload: card }, { push: 'hud-state', payload: { state: 'agent' } }]);
});

it('ends a result whose open card died with the page', async () => {
  const pill = startPill();
  pill.sendHud('done', { text: 'Hi.', historyId: null, ms: 1, app: '', appIcon: '', pasted: true, copied: false });
  await pill.call('hover', { over: true, card: true });
  pill.window.emit('page-loaded');
  vi.advanceTimersByTime(3800);
  expect(pill.shown()?.state).toBe('idle');
});
