import { expect, it } from 'vitest';
import { createWindowState } from './window-state';

const FIRST = {
  visible: false,
  minimised: false,
  covered: false,
  maximised: false,
  fullScreen: false,
  focused: false,
  zoom: 1,
  x: 0,
  y: 0,
  width: 900,
  height: 700,
};

it('lets no old report bring back what has been changed since', () => {
  const state = createWindowState(FIRST);
  const show = state.ask({ visible: true });
  const hide = state.ask({ visible: false });
  state.tell({ ...FIRST, visible: true, width: 1000 }, show);
  expect([state.get('visible'), state.get('width')]).toEqual([false, 1000]);
  // The window manager may still have its own way.
  state.tell({ ...FIRST, visible: true }, hide);
  expect(state.get('visible')).toBe(true);
});
