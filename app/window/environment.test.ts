import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createBackground } from '../core/background';
import type { PlatformAdapter } from '../platform/contract';
import { createLinuxAdapter } from '../platform/linux';
import { createX11Input } from '../platform/x11-input';
import { DEFAULT_SETTINGS, type Settings } from '../shared/settings';
import { createEnvironment, hotkeyStatusWord } from './environment';

interface Options {
  granted?: boolean;
  required?: boolean;
  settings?: Partial<Settings>;
  /** In place of a computer that always has everything. */
  computer?: Pick<PlatformAdapter, 'environment'>;
}

function setup(options: Options = {}) {
  const state = {
    settings: { ...DEFAULT_SETTINGS, ...options.settings },
    granted: options.granted ?? true,
    canPaste: true,
    listens: true,
    canListen: true,
    asked: 0,
    sent: [] as [string, unknown][],
    lines: [] as string[],
  };
  const log = (line: unknown) => state.lines.push(String(line));
  const environment = createEnvironment({
    logger: { info: log, warn: log },
    background: createBackground({ warn: log }),
    platform: {
      environment: () => ({ session: 'x11', canPaste: state.canPaste, needsInputGroup: false, hotkeyReliable: true }),
      ...options.computer,
      grant: {
        required: options.required ?? false,
        status: () => state.granted,
        request: () => {
          state.asked += 1;
          return false;
        },
      },
      insertionMethod: () => 'xtest',
    },
    settings: {
      current: () => state.settings,
      saveOne(key, value) {
        state.settings = { ...state.settings, [key]: value };
      },
    },
    session: { securelyStored: () => true },
    triggers: {
      resetPttState() {},
      registerToggleHotkey: () => true,
      hotkeyState: () => ({ wanted: 'Control+Space', active: 'Control+Space', conflict: false }),
      uiohookStarted: () => state.listens,
      startUiohook: async () => {
        state.listens = state.canListen;
        return state.listens;
      },
      assignedMouseButton: () => null,
      somethingHeld: () => state.settings.pushToTalk,
      platformPttStarted: () => false,
      startPlatformPushToTalk() {},
      watch() {
        state.listens = state.canListen;
      },
    },
    send: (push, payload) => state.sent.push([push, payload]),
    pushState() {},
    watchClipboard() {},
  });
  return { environment, state };
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

describe('the report', () => {
  it('is pushed when it changes, and to a page that has loaded anew', async () => {
    const { environment, state } = setup();
    environment.startActivation();
    await vi.advanceTimersByTimeAsync(20_000);
    expect(state.sent).toHaveLength(1);
    expect(state.lines).toEqual(['activation: session=x11 hotkey=ok push-to-talk=on mouse=off paste=xtest']);
    state.canPaste = false;
    await vi.advanceTimersByTimeAsync(5000);
    expect(state.sent.at(-1)).toEqual(['environment', expect.objectContaining({ canPaste: false })]);
    environment.forgetPushed();
    environment.pushEnvironment();
    expect(state.sent).toHaveLength(3);
  });

  it('follows a tool and the right to the input devices as they come and go', async () => {
    const tools = mkdtempSync(path.join(tmpdir(), 'murvo-tools-'));
    vi.stubEnv('PATH', tools);
    vi.stubEnv('XDG_SESSION_TYPE', 'wayland');
    vi.stubEnv('YDOTOOL_SOCKET', tools);
    const x11Input = { ...createX11Input(), available: () => false };
    const logger = { info() {}, warn() {} };
    const computer = createLinuxAdapter({ logger, x11Input, settings: () => DEFAULT_SETTINGS, appDir: '' });
    const { environment, state } = setup({ computer });
    Object.assign(state, { canListen: false, listens: false });
    const expectWithin5s = async (expected: object) => {
      await vi.advanceTimersByTimeAsync(5000);
      expect(state.sent.at(-1)).toEqual(['environment', expect.objectContaining(expected)]);
    };
    environment.startActivation();
    await expectWithin5s({ canPaste: false, hasYdotool: false, needsInputGroup: true });
    writeFileSync(path.join(tools, 'ydotool'), '', { mode: 0o755 });
    await expectWithin5s({ canPaste: true, hasYdotool: true, needsInputGroup: true });
    state.canListen = true;
    await expectWithin5s({ canPaste: true, globalKeysActive: true, needsInputGroup: false });
    rmSync(tools, { recursive: true });
    await expectWithin5s({ canPaste: false, hasYdotool: false });
    vi.unstubAllEnvs();
  });

  it.each([
    [true, 'Control+Space', false, 'ok'],
    [true, 'Control+Alt+Space', true, 'fallback:Control+Alt+Space'],
    [true, null, true, 'unavailable'],
    [false, 'Control+Space', false, 'compositor-dependent'],
  ])('names the shortcut’s state in one word', (hotkeyReliable, hotkeyActive, hotkeyConflict, word) => {
    expect(hotkeyStatusWord({ hotkeyReliable, hotkeyActive, hotkeyConflict })).toBe(word);
  });
});

describe('the permission', () => {
  const status = (granted: boolean, needsRestart = false) => ['grant-status', { granted, needsRestart }];

  it('is never mentioned where there is none', async () => {
    const { environment, state } = setup();
    environment.startGrantWatch();
    expect(vi.getTimerCount()).toBe(0);
    expect(state.sent).toEqual([]);
  });

  it.each([
    ['the listeners work', true, true, false],
    ['they need a restart', false, true, true],
    ['nobody wants them', false, false, false],
  ])('is waited for; given at last, %s', async (_name, canListen, pushToTalk, needsRestart) => {
    const { environment, state } = setup({ required: true, granted: false, settings: { pushToTalk } });
    Object.assign(state, { canListen, listens: false });
    environment.startGrantWatch();
    environment.startGrantWatch();
    await vi.advanceTimersByTimeAsync(6000);
    expect(state.sent).toEqual([status(false)]);
    state.granted = true;
    await vi.advanceTimersByTimeAsync(6000);
    expect(state.sent).toEqual([status(false), status(true, needsRestart)]);
    expect(vi.getTimerCount()).toBe(0);
  });

  it.each([
    [{ welcomed: false }, 0],
    [{ welcomed: true }, 1],
    [{ welcomed: true, grantAsked: true }, 0],
  ])('is asked for once, after the first-run steps', (settings, times) => {
    const { environment, state } = setup({ required: true, granted: false, settings });
    environment.startGrantWatch();
    environment.startGrantWatch();
    expect(state.asked).toBe(times);
  });
});
