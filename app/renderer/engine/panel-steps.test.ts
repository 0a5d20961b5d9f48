import { expect, it, vi } from 'vitest';
import type { HomeState } from './home';
import { wirePanelSteps } from './panel-steps';
import { createPanels, type Panel } from './panels';

function createRig(homeState: HomeState) {
  const panels = createPanels(() => {});
  const ports = { setHomeState: vi.fn(), widenWindow: vi.fn(), refreshMicList: vi.fn(), disarmHotkey: vi.fn() };
  wirePanelSteps({ panels, home: { homeState: () => homeState }, ...ports });
  return { show: (...names: Panel[]) => names.forEach(panels.showPanel), ...ports };
}

it('leaves a result and a waiting shortcut on view while the connection is away', () => {
  const rig = createRig('result');
  rig.show('offline', 'offline', 'dictate');
  expect(rig.setHomeState).not.toHaveBeenCalled();
  rig.disarmHotkey.mockClear();
  rig.show('settings', 'offline');
  expect(rig.setHomeState).toHaveBeenCalledWith('idle');
  expect(rig.disarmHotkey).not.toHaveBeenCalled();
});

it.each<[Panel[], boolean[]]>([
  [
    ['history', 'notes', 'dictate', 'words'],
    [true, true, false],
  ],
  [
    ['notes', 'offline', 'offline', 'dictate'],
    [true, false],
  ],
])('gives the window the width that its screen needs: %s', (names, widths) => {
  const rig = createRig('idle');
  rig.show(...names);
  expect(rig.widenWindow.mock.calls.flat()).toEqual(widths);
});
