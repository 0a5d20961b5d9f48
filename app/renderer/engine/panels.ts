import { createAnnouncer } from '../kit/announcer';
import type { Report } from './report';

/** The panels inside the app; "calls" has no section of its own, yet a state push must not lead away from it. */
export const PANEL_TITLES = [
  'dictate',
  'history',
  'you',
  'words',
  'stats',
  'settings',
  'notes',
  'support',
  'voice',
  'calls',
] as const;

export type Panel = (typeof PANEL_TITLES)[number] | 'welcome' | 'offline' | 'auth';
const PANELS: readonly string[] = [...PANEL_TITLES, 'welcome', 'offline', 'auth'];

export const isPanel = (name: string): name is Panel => PANELS.includes(name);
export const isInsideApp = (panel: Panel) => (PANEL_TITLES as readonly string[]).includes(panel);

export type Panels = ReturnType<typeof createPanels>;

type Step = (panel: Panel, other: Panel) => void;

/** Which panel is on. Cleaning one up or filling one can fail without keeping anybody on it. */
export function createPanels(report: Report) {
  let currentTab: Panel = 'dictate';
  let panelCameFrom: Panel | null = null;
  const leaving: Step[] = [];
  const entering: Step[] = [];
  const busy: { panel: Panel; isBusy(): boolean; needsPage(): boolean }[] = [];
  const changed = createAnnouncer<[panel: Panel]>('panel');

  function guarded(steps: readonly Step[], place: string, panel: Panel, other: Panel) {
    for (const step of steps) {
      try {
        step(panel, other);
      } catch (failure) {
        report(`showPanel:${place}:${panel}`, failure);
      }
    }
  }

  function showPanel(name: Panel) {
    const left = currentTab;
    guarded(leaving, 'leave', left, name);
    if (name !== left) panelCameFrom = left;
    currentTab = name;
    changed.tell(name);
    guarded(entering, 'enter', name, left);
  }

  const cameFrom = (): Panel => (panelCameFrom && panelCameFrom !== currentTab ? panelCameFrom : 'dictate');

  return {
    currentTab: () => currentTab,
    showPanel,
    /** The panel to go back to: what was open before, else the dictation. */
    cameFrom,
    /**
     * Whether somebody is in the middle of something on this panel: an outage that ends doesn't take them away then. `needsPage`:
     * of something that a page loaded anew would cost them, wherever they are.
     */
    busyWhile: (panel: Panel, isBusy: () => boolean, needsPage = () => false) =>
      void busy.push({ panel, isBusy, needsPage }),
    needPage: () => busy.some(({ needsPage }) => needsPage()),
    /** Where to go when the service is back. */
    afterOutage(): Panel {
      const before = cameFrom();
      return busy.some(({ panel, isBusy }) => panel === before && isBusy()) ? before : 'dictate';
    },
    /** Runs with the panel that is left and the one that comes. */
    whenLeaving: (step: Step) => void leaving.push(step),
    /** Runs with the panel that came and the one before. */
    whenEntering: (step: Step) => void entering.push(step),
    onChange: changed.hear,
  };
}
