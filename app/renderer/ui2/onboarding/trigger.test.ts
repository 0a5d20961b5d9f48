/*
 * Tries createTrigger with plain objects for key presses and a fake bridge to the main process.
 * Calls that rest or wake the key and shortcuts that are saved go into one list, so the tests can
 * check their order as well as their number. Settings and the window's attention sit in a world
 * object that a test changes before telling the trigger.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PublicSettings } from '../../../shared/settings';
import { createTrigger } from './trigger';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function start(globalShortcut = 'Control+Space') {
  const world = { settings: { globalShortcut } as Partial<PublicSettings>, looked: true };
  const told: unknown[] = [];
  // createTrigger replaces this while it is being built, so mouse has to read it at each press
  // rather than keep the first one.
  let captured: (button: string) => void = () => {};
  const trigger = createTrigger({
    api: {
      setHotkeyCapturing: async (yes) => {
        told.push(yes);
        return { ok: true };
      },
      onHotkeyCaptured: (hear) => {
        captured = hear;
      },
    } as Parameters<typeof createTrigger>[0]['api'],
    isMac: false,
    // Reads through world each time, so a test may put a whole new settings object there.
    settings: () => world.settings,
    saveSettings(changed) {
      Object.assign(world.settings, changed);
      told.push(changed.globalShortcut);
    },
    isLookedAt: () => world.looked,
    changed: () => {},
  });
  // Entering asks for the capture at once, hence the leading true in each told list.
  trigger.enter();
  const press = (code: string, held = {}) =>
    trigger.keyDown({
      code,
      key: code.startsWith('Key') ? code.slice(-1) : code,
      ctrlKey: false,
      shiftKey: false,
      altKey: false,
      metaKey: false,
      ...held,
    });
  return { world, trigger, told, press, mouse: (button: string) => captured(button) };
}

it('lets the key rest while it is tried, and only while somebody is there', () => {
  const { world, trigger, told, press } = start();
  expect(press('Space', { ctrlKey: true })).toBe(true);
  expect(trigger.isHeld()).toBe(true);
  world.looked = false;
  trigger.lookChanged();
  // The release goes to another window.
  expect(trigger.isHeld()).toBe(false);
  world.looked = true;
  trigger.lookChanged();
  trigger.leave();
  // A second leave finds the trigger off and nothing captured, so it must not send another false.
  trigger.leave();
  expect(told).toEqual([true, false, true, false]);
});

it('leaves other keys to the window', () => {
  const { press } = start();
  // Space without Ctrl is not Control+Space. A false answer lets the window use the key itself.
  expect([press('Space'), press('Enter'), press('KeyC', { ctrlKey: true })]).toEqual([false, false, false]);
});

it('takes the next chord, but none that copies or pastes, and rests it again', () => {
  const { trigger, told, press } = start();
  trigger.toggleListening();
  press('ShiftLeft', { key: 'Shift', shiftKey: true });
  // Refused as a chord people need for editing, yet listening goes on so that another can be
  // tried.
  press('KeyC', { ctrlKey: true });
  expect([trigger.isListening(), trigger.refusal()]).toEqual([true, 'editing']);
  press('KeyC', { ctrlKey: true, shiftKey: true });
  expect([trigger.isListening(), trigger.refusal(), trigger.value()]).toEqual([false, null, 'Control+Shift+C']);
  // A saved key works at once, so it has to be told to rest once more.
  expect(told).toEqual([true, 'Control+Shift+C', true]);
});

it('stops listening on Escape and keeps the key', () => {
  const { trigger, press } = start('F9');
  trigger.toggleListening();
  // Escape is taken as the way out before it could be read as a chord, so nothing is saved.
  press('Escape');
  expect([trigger.isListening(), trigger.value()]).toEqual([false, 'F9']);
});

it('says which side button has become the key, and only when it is another one', () => {
  const { world, trigger, mouse, told } = start();
  // The main process has stored it already.
  world.settings = { globalShortcut: 'Mouse5' };
  // The trigger compares the button with the value noted at enter, Control+Space, not with the
  // setting, which already says Mouse5. Handling the press notes Mouse5, so the second press is
  // not new.
  mouse('Mouse5');
  expect([trigger.isHeld(), trigger.isNew()]).toEqual([true, true]);
  // No release is reported for a side button, so a 650 ms timer ends the hold and clears isNew
  // with it.
  vi.advanceTimersByTime(650);
  expect([trigger.isHeld(), trigger.isNew()]).toEqual([false, false]);
  mouse('Mouse5');
  expect([trigger.isHeld(), trigger.isNew()]).toEqual([true, false]);
  expect(told).toEqual([true, true, true]);
});
