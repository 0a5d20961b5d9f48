import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ShellWindow } from '../shell/contract';
import { createMainWindow, type MainWindowPorts, sizeFor, windowGround, zoomFor } from './main-window';

/** A window that only remembers whether it was shown, and what happens to it. */
function open(startedAtLogin = false, composited = true) {
  const listeners = new Map<string, ((event?: unknown) => void)[]>();
  const [show, reload, hide] = [vi.fn(), vi.fn(), vi.fn()];
  const quitting = vi.fn(() => false);
  let mayClose = () => true;
  const made = {
    on: (name: string, hear: () => void) => listeners.set(name, [...(listeners.get(name) ?? []), hear]),
    ...{ show, reload, hide, focus() {}, push() {}, setZoom() {}, isFullScreen: () => false },
    guardClose(guard: () => boolean) {
      mayClose = guard;
    },
    ...{
      isDestroyed: () => false,
      isVisible: () => show.mock.calls.length > 0,
      isPageGone: () => false,
      isMinimised: () => false,
      isCovered: () => false,
    },
    ...{ contentHeight: () => 900, zoom: () => 1 },
  } as unknown as ShellWindow;
  const mainWindow = createMainWindow({
    shell: {
      createWindow: () => made,
      displays: { primary: () => ({ workArea: { width: 1920, height: 1040 } }), composited: () => composited },
    },
    platform: { id: 'linux', windowFlags: () => ({}) },
    theme: () => 'dark',
    startedAtLogin: () => startedAtLogin,
    quitting,
    ...{ logger: { warn() {} }, pageLoaded() {}, pageDied() {}, pageLeft() {} },
  } as unknown as MainWindowPorts);
  mainWindow.create();
  const emit = (name: string, event?: object) => {
    for (const hear of listeners.get(name) ?? []) hear(event);
  };
  const load = () => {
    for (const name of ['page-loaded', 'ready-to-show']) emit(name);
  };
  return { mainWindow, show, reload, hide, quitting, mayClose, emit, load, draw: mainWindow.drawn };
}

describe('the first sight of it', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('waits for the first screen, whichever comes first', () => {
    const [early, late] = [open(), open()];
    early.draw();
    expect(early.show).not.toHaveBeenCalled();
    early.load();
    late.load();
    expect([early.show.mock.calls.length, late.show.mock.calls.length]).toEqual([1, 0]);
    late.draw();
    vi.runAllTimers();
    expect(late.show).toHaveBeenCalledOnce();
  });

  it('does not wait for long, and comes at no start by the login', () => {
    const [slow, quiet] = [open(), open(true)];
    for (const { load } of [slow, quiet]) load();
    vi.advanceTimersByTime(1000);
    expect(slow.show).toHaveBeenCalledOnce();
    expect(quiet.show).not.toHaveBeenCalled();
    quiet.mainWindow.show();
    expect(quiet.show).toHaveBeenCalledOnce();
  });
});

it('is only put away when the desktop closes it, and keeps the page that hears the next dictation', () => {
  const { mayClose, hide, quitting } = open();
  expect(mayClose()).toBe(false);
  expect(hide).toHaveBeenCalledOnce();
  quitting.mockReturnValue(true);
  expect(mayClose()).toBe(true);
});

it('gets a new page when its own dies, be it at once, but not a second one as soon', () => {
  vi.useFakeTimers();
  const { emit, load, draw, reload } = open();
  const die = () => emit('page-gone', { reason: 'crashed', code: 1 });
  load();
  draw();
  die();
  expect(reload).toHaveBeenCalledOnce();
  load();
  vi.advanceTimersByTime(1000);
  die();
  expect(reload).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

describe('the main window', () => {
  it.each([
    { workArea: [1920, 1040], size: [1180, 900] },
    { workArea: [1366, 728], size: [1180, 700] },
    { workArea: [1280, 775], size: [1160, 700] },
    { workArea: [1024, 600], size: [904, 600] },
  ])('opens at $size on a work area of $workArea', ({ workArea: [width = 0, height = 0], size }) => {
    expect(Object.values(sizeFor({ width, height }))).toEqual(size);
  });

  it('is clear round its corners only where windows are mixed', () => {
    expect([open(), open(false, false)].map(({ mainWindow }) => mainWindow.transparent)).toEqual([true, false]);
  });

  it('zooms out so that a short window still holds the page', () => {
    expect([900, 700, 620].map(zoomFor)).toEqual([1, 0.875, 0.8]);
  });

  it('is light only under the light theme', () => {
    expect(['light', 'dark', 'system', undefined].map(windowGround)).toEqual([
      '#fafaf7',
      '#0c0c0e',
      '#0c0c0e',
      '#0c0c0e',
    ]);
  });
});
