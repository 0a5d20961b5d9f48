import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createBackground } from '../core/background';
import { isRecord } from '../core/records';
import { steadyNow } from '../core/steady-clock';
import type { KeysDown } from '../platform/contract';
import { DEFAULT_SETTINGS } from '../shared/settings';
import type { RecordingTrigger } from './recording';
import { createTriggers } from './triggers';

/** The hook's processes, the last one first. */
const { hooks } = vi.hoisted(() => ({ hooks: [] as (EventEmitter & { alive: boolean; ownButton: unknown })[] }));

vi.mock('node:child_process', () => ({
  fork() {
    const hook = Object.assign(new EventEmitter(), {
      alive: true,
      ownButton: null as unknown,
      send(message: unknown) {
        if (isRecord(message)) hook.ownButton = message.ownButton;
      },
      kill() {
        hook.alive = false;
      },
    });
    hooks.unshift(hook);
    return hook;
  },
}));

interface Options {
  globalShortcut?: string;
  pushToTalk?: boolean;
  session?: string;
}

async function setup({ session = 'x11', ...options }: Options = {}) {
  const state = {
    settings: { ...DEFAULT_SETTINGS, ...options },
    signedIn: true,
    recording: false,
    refuses: false,
    registered: [] as string[],
    taken: [] as string[],
    captured: [] as string[],
    /** A key of any kind. */
    keys: 'none' as KeysDown,
    /** Of the shortcut. */
    presses: 0,
  };
  const recording = {
    recordingActive: () => state.recording,
    watch() {},
    beginRecording: async () => {
      state.recording = !state.refuses;
    },
    endRecording() {
      state.recording = false;
      triggers.resetPttState();
    },
    toggleRecording() {
      if (state.recording) recording.endRecording();
      else void recording.beginRecording();
    },
  };
  const logger = { info() {}, warn() {}, error() {} };
  const triggers = createTriggers({
    logger,
    background: createBackground(logger),
    platform: {
      defaultToggleHotkey: 'Control+Space',
      osReservedShortcuts: [],
      grant: { required: false, status: () => true, request: () => true },
      sessionType: () => session,
      keysDown: () => state.keys,
      startPushToTalk: () => false,
      stopPushToTalk() {},
    },
    settings: {
      current: () => state.settings,
      keep(key, value) {
        state.settings = { ...state.settings, [key]: value };
      },
      saveSettings(changes) {
        state.settings = { ...state.settings, ...(changes as object) };
        triggers.registerToggleHotkey();
        return state.settings;
      },
    },
    shortcuts: {
      register(accel) {
        if (state.taken.includes(accel)) return false;
        state.registered.push(accel);
        return true;
      },
      unregister(accel) {
        state.registered = state.registered.filter((other) => other !== accel);
      },
      isRegistered: (accel) => state.registered.includes(accel),
      presses: () => state.presses,
    },
    recording,
    isSignedIn: () => state.signedIn,
    hookScript: '',
    send: (_push, accel) => state.captured.push(accel),
    pushEnvironment() {},
  });
  triggers.registerToggleHotkey();
  const tell = (message: object) => hooks[0]?.emit('message', { at: steadyNow(), ...message });
  const startHook = async () => {
    const started = triggers.startUiohook();
    tell({ listening: true });
    return started;
  };
  await startHook();
  return {
    state,
    triggers,
    startHook,
    tell,
    down: (key: 'left' | 'right') => tell({ input: 'keydown', key }),
    up: (key: 'left' | 'right') => tell({ input: 'keyup', key }),
    press: (button: number) => tell({ input: 'mousedown', button }),
    letGo: (button: number) => tell({ input: 'mouseup', button }),
    /** As the toggle shortcut or an agent does. */
    open(trigger?: RecordingTrigger) {
      state.recording = true;
      if (trigger) triggers.heldBy(trigger);
    },
  };
}

beforeEach(() => {
  vi.useFakeTimers();
  hooks.length = 0;
});
afterEach(() => vi.useRealTimers());

it.each([
  ['x11', {}, 'Control+Space'],
  ['wayland', {}, 'held'],
  ['wayland', { globalShortcut: 'Mouse4' }, 'Mouse4'],
  ['wayland', { pushToTalk: false }, 'none'],
])('names what is heard over every window on %s with %j', async (session, options, named) => {
  const { triggers } = await setup({ session, ...options });
  expect(triggers.inForce()).toBe(named);
  await triggers.stopUiohook();
  expect(triggers.inForce()).toBe(session === 'x11' ? named : 'none');
});

describe('both Control keys', () => {
  it.each([
    [0, true],
    [600, true],
    [601, false],
  ])('%i ms apart start a recording: %s', async (gap, starts) => {
    const { state, down } = await setup();
    down('left');
    vi.advanceTimersByTime(gap);
    down('right');
    expect(state.recording).toBe(starts);
  });

  it('have to go down again after a release, both of them', async () => {
    const { state, down, up } = await setup();
    down('left');
    down('right');
    up('left');
    expect(state.recording).toBe(false);
    down('left');
    expect(state.recording).toBe(false);
  });

  it('start and hold a recording whatever the computer’s clock is set to meanwhile', async () => {
    const { state, triggers, down, up } = await setup();
    down('left');
    vi.setSystemTime(Date.now() - 7_200_000);
    down('right');
    expect(state.recording).toBe(true);
    up('left');
    vi.advanceTimersByTime(1000);
    expect(triggers.keysInUse()).toBeNull();
  });

  it.each([true, false])(
    'hold back what is typed beside them, until they are up or their release was missed (push-to-talk %s)',
    async (pushToTalk) => {
      const { triggers, down, up } = await setup({ session: 'wayland', pushToTalk, globalShortcut: 'Mouse4' });
      down('left');
      down('right');
      await vi.advanceTimersByTimeAsync(20_000);
      expect(triggers.holdsBack()).toBe(true);
      up('left');
      expect(triggers.holdsBack()).toBe(true);
      up('right');
      expect(triggers.holdsBack()).toBe(false);
      down('left');
      expect(triggers.holdsBack()).toBe(true);
      await vi.advanceTimersByTimeAsync(10_000);
      expect([triggers.holdsBack(), triggers.holdsBack()]).toEqual([false, false]);
    },
  );

  it('hold nothing when recording is refused, and leave a toggled recording alone', async () => {
    const { state, down, up, open } = await setup();
    state.refuses = true;
    down('left');
    down('right');
    open();
    up('right');
    up('left');
    expect(state.recording).toBe(true);
    down('right');
    down('left');
    up('left');
    expect(state.recording).toBe(true);
  });

  it('take over what an agent has asked for', async () => {
    const { state, down, up, open } = await setup();
    open('agent');
    up('left');
    expect(state.recording).toBe(true);
    down('left');
    down('right');
    up('left');
    expect(state.recording).toBe(false);
  });

  it('hold back keys that would let go of the first of them', async () => {
    const { triggers, down, up } = await setup();
    const isOver = vi.fn();
    expect(triggers.keysInUse()).toBeNull();
    down('left');
    void triggers.keysInUse()?.then(isOver);
    await vi.advanceTimersByTimeAsync(590);
    expect(isOver).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(50);
    expect(isOver).toHaveBeenCalled();
    down('left');
    up('left');
    expect(triggers.keysInUse()).toBeNull();
  });

  it('do nothing with push-to-talk off', async () => {
    const { state, down } = await setup({ pushToTalk: false, globalShortcut: 'Mouse4' });
    down('left');
    down('right');
    expect(state.recording).toBe(false);
  });
});

describe('keys that the program sends', () => {
  it('are not taken for the person’s, who may press theirs at that very moment', async () => {
    const { state, triggers, tell, down, up } = await setup();
    const ours = (input: 'keydown' | 'keyup') => tell({ input, key: 'left', madeUp: true });
    await triggers.sendKeys(async () => {
      down('left');
      for (const input of ['keyup', 'keydown'] as const) ours(input);
    });
    // The hook may tell of the last one late.
    ours('keyup');
    down('right');
    expect(state.recording).toBe(true);
    up('left');
    expect(state.recording).toBe(false);
  });

  it('hide no Control key of a remote desktop, which sends its own as we do', async () => {
    const { state, triggers, tell } = await setup();
    const sent = (input: 'keydown' | 'keyup', key: 'left' | 'right') => tell({ input, key, madeUp: true });
    await triggers.sendKeys(async () => {
      sent('keyup', 'right');
      sent('keydown', 'left');
      sent('keyup', 'left');
      sent('keydown', 'right');
      sent('keydown', 'left');
    });
    await vi.advanceTimersByTimeAsync(100);
    expect(state.recording).toBe(true);
  });

  it('wait until the key of a shortcut is let go', async () => {
    const { state, triggers } = await setup();
    state.keys = 'others';
    const isOver = vi.fn();
    void triggers.keysInUse()?.then(isOver);
    await vi.advanceTimersByTimeAsync(2000);
    expect(isOver).not.toHaveBeenCalled();
    state.keys = 'none';
    await vi.advanceTimersByTimeAsync(20);
    expect(isOver).toHaveBeenCalled();
  });

  it('wait for a modifier whose letter is still to come, not for one that held the recording', async () => {
    const { state, triggers, down, up } = await setup();
    down('left');
    down('right');
    up('left');
    state.keys = 'modifiers';
    expect(triggers.keysInUse()).toBeNull();
    up('right');
    // Pressed anew, and the hook has not told yet.
    expect(triggers.keysInUse()).not.toBeNull();
  });

  it('do not wait for ever for a key whose release was missed', async () => {
    const { state, triggers } = await setup();
    state.keys = 'others';
    const isOver = vi.fn();
    void triggers.keysInUse()?.then(isOver);
    await vi.advanceTimersByTimeAsync(10_020);
    expect(isOver).toHaveBeenCalled();
    expect(triggers.keysInUse()).toBeNull();
  });

  it('pass a shortcut made of the same keys', async () => {
    const { state, triggers } = await setup({ globalShortcut: 'Control+Shift+V' });
    const heldWhile = (chord: string) => triggers.pastShortcut(chord, async () => [...state.registered]);
    expect(await heldWhile('Control+V')).toEqual(['Control+Shift+V']);
    expect(await heldWhile('Control+Shift+V')).toEqual([]);
    expect(state.registered).toEqual(['Control+Shift+V']);
  });
});

it('counts what the person presses for other programs', async () => {
  const { state, triggers, tell, down, press } = await setup({ globalShortcut: 'Mouse4' });
  const before = triggers.touches();
  down('left');
  press(4);
  await triggers.sendKeys(async () => tell({ input: 'press', madeUp: true }));
  state.presses += 1;
  tell({ input: 'press' });
  tell({ input: 'press' });
  triggers.pressedForUs();
  expect(triggers.touches()).toBe(before);
  press(5);
  tell({ input: 'press' });
  expect(triggers.touches()).toBe(before + 2);
  triggers.stopUiohook();
  expect(triggers.touches()).toBeNaN();
});

describe('a side button', () => {
  it('records while it is held, and only the assigned one', async () => {
    const { state, press, letGo, open } = await setup({ globalShortcut: 'Mouse5' });
    press(4);
    expect(state.recording).toBe(false);
    press(5);
    letGo(4);
    expect(state.recording).toBe(true);
    letGo(5);
    expect(state.recording).toBe(false);
    open();
    press(5);
    letGo(5);
    expect(state.recording).toBe(true);
  });

  it('toggles with push-to-talk off', async () => {
    const { state, press, letGo } = await setup({ globalShortcut: 'Mouse4', pushToTalk: false });
    press(4);
    letGo(4);
    expect(state.recording).toBe(true);
    press(4);
    expect(state.recording).toBe(false);
  });
});

it('keeps a side button from the windows only while a press of it would start a dictation', async () => {
  const { state, triggers, startHook, press } = await setup({ globalShortcut: 'Mouse4' });
  const owned = () => hooks[0]?.ownButton;
  expect(owned()).toBe(4);
  const capture = triggers.requests['set-hotkey-capturing'];
  await capture(true);
  expect(owned()).toBeNull();
  press(5);
  expect(owned()).toBe(5);
  hooks[0]?.emit('exit', null, 'SIGSEGV');
  await startHook();
  expect(owned()).toBe(5);
  state.signedIn = false;
  triggers.watch();
  expect(owned()).toBeNull();
});

describe('capturing a shortcut', () => {
  const capture = ({ triggers }: Awaited<ReturnType<typeof setup>>, on: boolean) =>
    triggers.requests['set-hotkey-capturing'](on);

  it('takes a side button, also with push-to-talk off', async () => {
    const program = await setup({ pushToTalk: false });
    expect(hooks).toHaveLength(0);
    await capture(program, true);
    await program.startHook();
    program.press(5);
    expect(program.state).toMatchObject({ recording: false, captured: ['Mouse5'], registered: [] });
    expect(program.state.settings.globalShortcut).toBe('Mouse5');
    program.press(5);
    expect(program.state.recording).toBe(true);
  });

  it('keeps a fallback out of the way until it ends, also when the page has gone', async () => {
    const program = await setup();
    const { state, triggers } = program;
    state.taken = ['Control+Space'];
    state.registered = [];
    triggers.registerToggleHotkey();
    expect(state.registered).toEqual(['Control+Alt+Space']);
    await capture(program, true);
    triggers.watch();
    expect(state.registered).toEqual([]);
    triggers.endCapture();
    expect(state.registered).toEqual(['Control+Alt+Space']);
    state.taken = [];
    triggers.watch();
    expect(state.registered).toEqual(['Control+Space']);
  });
});

describe('the hook’s process', () => {
  it('takes a held recording along when it dies, and comes back at once', async () => {
    const { state, triggers, down } = await setup();
    vi.advanceTimersByTime(10_000);
    down('left');
    down('right');
    hooks[0]?.emit('exit', null, 'SIGSEGV');
    expect(state.recording).toBe(false);
    expect(triggers.uiohookStarted()).toBe(false);
    expect(hooks).toHaveLength(2);
  });

  it('is ended when it hangs', async () => {
    const { triggers } = await setup();
    const [hook] = hooks;
    for (let tick = 0; tick < 3; tick++) {
      triggers.watch();
      hook?.emit('message', { alive: true });
    }
    expect(hook?.alive).toBe(true);
    for (let tick = 0; tick < 3; tick++) triggers.watch();
    expect(hook?.alive).toBe(false);
  });

  it('is tried ever more seldom while it does not start', async () => {
    const { triggers } = await setup();
    hooks[0]?.emit('exit', 1, null);
    let tries = 0;
    for (let tick = 0; tick < 60; tick++) {
      triggers.watch();
      if (hooks.length === 1 + tries) continue;
      tries += 1;
      hooks[0]?.emit('message', { failed: 'cannot open the X display' });
      await vi.advanceTimersByTimeAsync(5000);
    }
    // Of the 60 chances in 5 minutes.
    expect(tries).toBe(8);
  });
});
