import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createSubtitles } from './subtitles';

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 });
});
afterEach(() => {
  vi.useRealTimers();
});

function start(world = { translating: true, isShown: true }) {
  const push = vi.fn();
  const subtitles = createSubtitles({
    run: () => ({ isShown: () => world.isShown, session: 7 }),
    pill: { push },
    isTranslating: () => world.translating,
  });
  return {
    ...{ world, push },
    line: (id: number, text: string, draft = false) => subtitles.capOnLine({ id, at: id, end: id, text, draft }),
    trans: (id: number, text: string, draft = false) => subtitles.capTrans({ id, text, draft }),
    /** The frame that comes now. */
    frame() {
      push.mockClear();
      vi.advanceTimersByTime(90);
      return push.mock.calls[0]?.[1];
    },
  };
}

it('tells of many changes at once, and of none that nobody would see', () => {
  const { line, trans, frame, push } = start();
  line(1, 'Guten', true);
  line(1, 'Guten Tag.');
  trans(1, 'Good day.');
  vi.advanceTimersByTime(89);
  expect(push).not.toHaveBeenCalled();
  expect(frame()).toEqual({
    lines: [{ id: 1, orig: 'Guten Tag.', trans: 'Good day.', draft: false }],
    ...{ session: 7, orig: 'Guten Tag.', trans: 'Good day.', translating: true, newest: 1, at: 1090 },
  });
  line(1, 'Guten Tag.');
  trans(1, 'Good', true);
  trans(5, 'of a line that is gone');
  expect(frame()).toBeUndefined();
  line(1, '');
  expect(frame()).toMatchObject({ lines: [], newest: 0 });
});

it('shows the last four lines, and never one that was put right too late', () => {
  const { line, frame } = start();
  for (let id = 1; id <= 9; id++) line(id, `${id}`);
  line(1, 'put right');
  line(9, 'nine');
  const { lines, orig, newest } = frame();
  expect([lines.map(({ id }: { id: number }) => id), orig, newest]).toEqual([[6, 7, 8, 9], '7 8 nine', 9]);
});

it('shows no translation when the call is shown as spoken, and nothing once another call is', () => {
  const { line, trans, frame, world } = start();
  line(1, 'Guten Tag.');
  trans(1, 'Good day.');
  world.translating = false;
  expect(frame()).toMatchObject({ translating: false, trans: '', lines: [{ trans: '' }] });
  world.isShown = false;
  line(2, 'Too late');
  expect(frame()).toBeUndefined();
});
