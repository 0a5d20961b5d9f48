import type { Home, HomeState } from './home';
import type { Panel, Panels } from './panels';

export interface PanelStepPorts {
  panels: Pick<Panels, 'whenLeaving' | 'whenEntering'>;
  home: Pick<Home, 'homeState'>;
  setHomeState(next: HomeState): void;
  widenWindow(yes: boolean): void;
  refreshMicList(): void;
  disarmHotkey(): void;
}

const WIDE_PANELS: readonly Panel[] = ['history', 'notes'];

/** What a switch of panels brings along. Without a connection the screen stays on view with all that is on it. */
export function wirePanelSteps({ panels, home, ...ports }: PanelStepPorts): void {
  let onView: Panel = 'dictate';

  panels.whenLeaving((_panel, next) => {
    if (next === 'offline') return;
    if (next !== 'dictate' && home.homeState() === 'result') ports.setHomeState('idle');
    // The two with a column beside their list.
    if (WIDE_PANELS.includes(next)) ports.widenWindow(true);
    else if (WIDE_PANELS.includes(onView)) ports.widenWindow(false);
    onView = next;
  });
  panels.whenEntering((panel) => {
    if (panel === 'settings') ports.refreshMicList();
    else if (panel !== 'offline') ports.disarmHotkey();
  });
}
