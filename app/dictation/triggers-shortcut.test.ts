import { describe, expect, it } from 'vitest';
import { parseAccelerator } from '../shell/accelerators';
import { createToggleShortcut } from './triggers-shortcut';

const USUAL = 'Control+Space';

/** A desktop where other programs hold some combinations. */
function setup(globalShortcut: string, taken: string[] = []) {
  const held = new Map<string, () => void>();
  const lines: string[] = [];
  const key = (accel: string) => JSON.stringify(parseAccelerator(accel));
  const world = {
    globalShortcut,
    taken,
    lines,
    held,
    key,
    shortcuts: {
      register(accel: string, action: () => void) {
        if (world.taken.some((other) => key(other) === key(accel))) return false;
        held.set(key(accel), action);
        return true;
      },
      unregister: (accel: string) => {
        held.delete(key(accel));
      },
      isRegistered: (accel: string) => held.has(key(accel)),
    },
  };
  const log = (line: unknown) => lines.push(String(line));
  const toggle = createToggleShortcut({
    logger: { info: log, warn: log },
    platform: { defaultToggleHotkey: USUAL, osReservedShortcuts: ['Control+Space'] },
    shortcuts: world.shortcuts,
    globalShortcut: () => world.globalShortcut,
    keepShortcut: (accel) => {
      world.globalShortcut = accel;
    },
    toggleRecording() {},
  });
  return Object.assign(toggle, { world });
}

describe('the toggle shortcut', () => {
  it.each([
    ['Control+V', USUAL],
    ['ctrl + a', USUAL],
    ['Control+Й', USUAL],
    ['Control+Shift+V', 'Control+Shift+V'],
    ['Control+Alt+A', 'Control+Alt+A'],
    ['Mouse5', 'Mouse5'],
    ['', ''],
  ])('"%s" in the settings becomes "%s"', (saved, kept) => {
    const toggle = setup(saved);
    expect(toggle.registerToggleHotkey()).toBe(kept !== '');
    expect(toggle.world.globalShortcut).toBe(kept);
    expect(toggle.hotkeyState()).toEqual({ wanted: kept, active: kept || null, conflict: false });
  });

  it('is replaced by the first free fallback, and comes back by itself', () => {
    const toggle = setup('Control+Alt+Space', ['Control+Alt+Space', 'Control+Shift+Space']);
    const { world } = toggle;
    world.shortcuts.register('Return', () => {});
    for (let tick = 0; tick < 3; tick++) expect(toggle.registerToggleHotkey()).toBe(true);
    expect(toggle.hotkeyState()).toMatchObject({ active: 'Super+Alt+Space', conflict: true });
    expect(world.globalShortcut).toBe('Control+Alt+Space');
    expect(world.lines).toEqual([
      'global shortcut taken by another app: Control+Alt+Space',
      'using fallback shortcut Super+Alt+Space instead of Control+Alt+Space',
    ]);

    world.taken = [];
    toggle.registerToggleHotkey();
    expect(toggle.hotkeyState()).toMatchObject({ active: 'Control+Alt+Space', conflict: false });
    expect(world.lines.at(-1)).toBe('global shortcut Control+Alt+Space is free again');
    // A recording that is open holds Return for itself.
    expect([...world.held.keys()]).toEqual([world.key('Return'), world.key('Control+Alt+Space')]);
  });

  it('stays off, and says so once, while every combination is taken', () => {
    const toggle = setup(USUAL, [USUAL, 'Control+Alt+Space', 'Control+Shift+Space', 'Super+Alt+Space']);
    for (let tick = 0; tick < 3; tick++) expect(toggle.registerToggleHotkey()).toBe(false);
    expect(toggle.hotkeyState()).toEqual({ wanted: USUAL, active: null, conflict: true });
    expect(toggle.world.lines).toEqual([
      `global shortcut taken by another app: ${USUAL}`,
      'no free shortcut left; the toggle hotkey is off',
    ]);
  });

  it('may be spelled in another way, or name no key at all', () => {
    const toggle = setup('Ctrl+Space');
    toggle.registerToggleHotkey();
    toggle.world.globalShortcut = 'Control+Space';
    toggle.registerToggleHotkey();
    expect([...toggle.world.held.keys()]).toEqual([toggle.world.key(USUAL)]);
    toggle.world.globalShortcut = 'Mouse3';
    toggle.registerToggleHotkey();
    expect(toggle.hotkeyState()).toMatchObject({ active: 'Control+Alt+Space', conflict: true });
    expect(toggle.world.held.size).toBe(1);
  });

  it('moves away from a combination that this system has claimed', () => {
    const toggle = setup('ctrl+v');
    toggle.moveReservedShortcut();
    expect(toggle.world.globalShortcut).toBe(USUAL);
    toggle.world.globalShortcut = 'Control + Space';
    toggle.moveReservedShortcut();
    expect(toggle.world.lines).toHaveLength(2);
  });
});
