/*
 * Checks when the pill is on the screen and how long a state stays on it. A test sends a state or
 * changes pill.world, has the visibility worked out anew where nothing else does so, and then
 * moves the faked clock. Going away takes two steps: the page is told that it is parked, and the
 * window is hidden a little later. The later groups stop just before and just after a limit, so
 * they pin its length and what starts it again.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { callsOff } from '../calls/off-testing';
import { steadyNow } from '../core/steady-clock';
import type { PillExtras, PillState } from '../shared/pill';
import { startPill } from './testing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Milliseconds after which a parked window is gone. A test that expects a hidden pill has to let
 * them pass first.
 */
const PARKING = 90;
type Rig = ReturnType<typeof startPill>;
const stateOf = (pill: Rig) => pill.shown()?.state;
/**
 * A text that was pasted without trouble. A test that needs another outcome spreads its own flags
 * over it.
 */
const DONE: PillExtras['done'] = {
  ...{ text: 'Hello.', historyId: 'h1', ms: 300, app: '', appIcon: '' },
  ...{ pasted: true, copied: false },
};

describe('the pill on the screen', () => {
  const quiet = (pill: Rig) => Object.assign(pill.world.settings, { showOverlay: false });
  const quietWithKept = (pill: Rig) => {
    quiet(pill);
    pill.world.kept = 'one';
  };
  // Each row gives a title, the state sent, a change made after that and whether the pill should
  // then be visible. Switching the overlay off hides even a recording, but not subtitles, an
  // agent's card or a failure with a recording kept for another try.
  it.each<[string, PillState, (pill: Rig) => unknown, boolean]>([
    ['rests there for somebody signed in', 'idle', () => {}, true],
    ['goes with the session', 'idle', ({ world }) => Object.assign(world, { state: 'auth' }), false],
    [
      'steps aside for the main window',
      'idle',
      ({ world }) => Object.assign(world, { mainWindowInFront: true }),
      false,
    ],
    [
      'waits for the main window to open',
      'idle',
      ({ world }) => Object.assign(world, { mainWindowComing: true }),
      false,
    ],
    ['stays during a dictation', 'recording', ({ world }) => Object.assign(world, { mainWindowInFront: true }), true],
    ['shows dictations only', 'idle', ({ world }) => Object.assign(world.settings, { pillAlways: false }), false],
    ['shows dictations only', 'recording', ({ world }) => Object.assign(world.settings, { pillAlways: false }), true],
    ['is not wanted', 'recording', quiet, false],
    ['shows subtitles all the same', 'calls', quiet, true],
    ['shows an agent’s card all the same', 'agent', quiet, true],
    ['tells of no failure', 'error', quiet, false],
    ['asks about a kept recording all the same', 'error', quietWithKept, true],
  ])('%s (%s)', (_, state, change, visible) => {
    const pill = startPill();
    pill.sendHud(state);
    change(pill);
    // Changing the world tells the pill nothing, so it has to be asked to look again.
    pill.applyHudVisibility();
    vi.advanceTimersByTime(PARKING);
    expect(pill.visible()).toBe(visible);
  });

  it('is cleared before it is put away, and drawn anew before it comes back', () => {
    const pill = startPill();
    pill.world.mainWindowInFront = true;
    pill.applyHudVisibility();
    // The message goes out while the window is still there. Only the timer takes the window away.
    expect(pill.messages().at(-1)).toEqual({ state: 'idle', parked: true });
    expect(pill.visible()).toBe(true);
    vi.advanceTimersByTime(PARKING);
    expect(pill.visible()).toBe(false);

    // The shortcut changes while the pill is away. F9 in the next message shows that the state is
    // built anew and not repeated, and "unparked" may follow only after it.
    Object.assign(pill.world.settings, { globalShortcut: 'F9' });
    pill.world.mainWindowInFront = false;
    pill.applyHudVisibility();
    expect(pill.messages().slice(-2)).toMatchObject([{ state: 'idle', hotkey: 'F9' }, { unparked: true }]);
    expect(pill.visible()).toBe(true);
  });

  it('comes back on macOS, too, with what it showed before', () => {
    const pill = startPill({ platform: { id: 'darwin', sessionType: () => 'quartz', floatOverlay() {} } });
    pill.sendHud('recording');
    // Off and then on again. The recording was sent once, before the loop, so its return rests on
    // the setting alone.
    for (const showOverlay of [false, true]) {
      pill.world.settings.showOverlay = showOverlay;
      pill.applyHudVisibility();
      vi.advanceTimersByTime(PARKING);
      expect(pill.visible()).toBe(showOverlay);
    }
    expect(pill.messages().at(-1)).toEqual({ unparked: true });
  });

  it.each(['idle', 'calls'] as const)('takes on other colours at once while it shows «%s»', (state) => {
    // Both rows send "idle". While calls are on the screen, the message that follows the theme
    // names "calls" instead.
    const pill = startPill({ calls: { ...callsOff, callsOnScreen: () => state === 'calls' } });
    pill.sendHud('idle');
    pill.world.settings.theme = 'light';
    pill.followTheme();
    expect(pill.messages().at(-1)).toMatchObject({ state, theme: 'light' });
  });

  it('stays open when it is wanted again at once', () => {
    const pill = startPill();
    pill.world.mainWindowInFront = true;
    pill.applyHudVisibility();
    // The parking has begun but its 90 ms are not over. The pending timer must not hide the window
    // under the new recording.
    pill.sendHud('recording');
    vi.advanceTimersByTime(PARKING);
    expect(pill.messages().at(-1)).toEqual({ unparked: true });
    expect(pill.visible()).toBe(true);
  });

  it('stays away for an hour, but for dictations', async () => {
    const pill = startPill();
    await pill.call('hide-hour');
    vi.advanceTimersByTime(PARKING);
    expect(pill.visible()).toBe(false);
    // Within the hour a dictation brings the pill back at once, with no time passing in between.
    pill.sendHud('recording');
    expect(pill.visible()).toBe(true);
    pill.sendHud('idle');
    // With the parking this makes 3,600,090 ms since the request, and the pill is still away. It
    // returns within the next half second, not at the very end of the hour.
    vi.advanceTimersByTime(3_600_000);
    expect(pill.visible()).toBe(false);
    vi.advanceTimersByTime(500);
    expect(pill.visible()).toBe(true);
  });
});

describe('a finished dictation', () => {
  function finished() {
    const pill = startPill();
    pill.sendHud('done', DONE);
    // The time is armed apart from the state, so sending "done" alone would not stand for a whole
    // finished dictation.
    pill.armHudDoneTimer(3800);
    return pill;
  }

  it('goes to rest by itself', () => {
    const pill = finished();
    vi.advanceTimersByTime(3799);
    expect(stateOf(pill)).toBe('done');
    vi.advanceTimersByTime(1);
    expect(stateOf(pill)).toBe('idle');
  });

  it('stays under a hand, and goes some time after it', async () => {
    const pill = finished();
    pill.world.pointer = { x: 960, y: 1040 };
    await pill.call('hover', { over: true, card: false });
    // A minute is far more than the 3800 ms that were armed, so the time does not run out under
    // the hand.
    vi.advanceTimersByTime(60_000);
    expect(stateOf(pill)).toBe('done');
    // Leaving starts the full 3800 ms again, not what was left of them, and a true chip does not
    // hold the text.
    await pill.call('hover', { over: false, card: false, chip: true });
    vi.advanceTimersByTime(3799);
    expect(stateOf(pill)).toBe('done');
    vi.advanceTimersByTime(1);
    expect(stateOf(pill)).toBe('idle');
  });

  it('leaves an open card to the page', async () => {
    const pill = finished();
    await pill.call('hover', { over: true, card: true });
    // While the card is open no timer ends the state. It then takes a request from the page, such
    // as "close".
    vi.advanceTimersByTime(60_000);
    expect(stateOf(pill)).toBe('done');
  });

  it('is not kept for a pill that is switched off', async () => {
    const pill = startPill();
    pill.world.settings.showOverlay = false;
    pill.applyHudVisibility();
    vi.advanceTimersByTime(PARKING);
    pill.sendHud('done', { ...DONE, pasted: false });
    // An open card would hold a visible pill. Here nobody can see it, so it is at rest by 3800 ms,
    // although this test arms no timer itself.
    await pill.call('hover', { over: true, card: true });
    vi.advanceTimersByTime(3800);
    expect(stateOf(pill)).toBe('idle');
  });

  it('never takes a new recording off the pill', () => {
    const pill = finished();
    // The timer from finished() is still pending here. When it runs out, it must not act on a
    // state that came later.
    pill.sendHud('recording');
    vi.advanceTimersByTime(60_000);
    expect(stateOf(pill)).toBe('recording');
  });
});

describe('a text that never comes', () => {
  it('is given up after 150 s, counted from the last word about it', () => {
    const pill = startPill();
    pill.sendHud('processing');
    vi.advanceTimersByTime(100_000);
    // A second message about the same text starts the count again at 100 s, so the pill gives up
    // at 250 s and not at 150 s.
    pill.sendHud('processing', { busy: 'No connection' });
    vi.advanceTimersByTime(149_999);
    expect(stateOf(pill)).toBe('processing');
    vi.advanceTimersByTime(1);
    expect(pill.shown()).toMatchObject({ state: 'error', error: "Didn't work" });
    expect(pill.log).toContain('no answer for the dictation after 150s; clearing the pill');
    expect(pill.dictation.stopWaiting).toHaveBeenCalledOnce();
    // The failure does not stay either: 2600 ms later the pill is at rest.
    vi.advanceTimersByTime(2600);
    expect(stateOf(pill)).toBe('idle');
  });

  it('has as long as its request may take', () => {
    const pill = startPill();
    // The answer is due in 166 s, which is more than the usual 150 s. The pill then waits until
    // 186 s, 20 s longer than the request may take.
    pill.world.answerDueAt = steadyNow() + 166_000;
    pill.sendHud('processing');
    vi.advanceTimersByTime(185_999);
    expect(stateOf(pill)).toBe('processing');
    vi.advanceTimersByTime(1);
    expect(stateOf(pill)).toBe('error');
  });

  it('does not take away what is said after it', () => {
    const pill = startPill();
    pill.sendHud('processing');
    // The pill gave up one second ago, so its own failure is showing and would go to rest 1.6 s
    // from now. The kept recording announced next must outlast that moment.
    vi.advanceTimersByTime(151_000);
    pill.sendHud('error', { error: 'Kept', kept: true });
    vi.advanceTimersByTime(10_000);
    expect(pill.shown()).toMatchObject({ state: 'error', kept: true });
  });
});
