import type { Panel } from '../../engine/panels';
import type { Join } from '../u2';

/** Every screen of the signed-in window: the engine's panel behind it, and the sidebar's entry that is lit. */
const SCREENS = {
  home: { panel: 'dictate', entry: 'home' },
  journal: { panel: 'history', entry: 'journal' },
  words: { panel: 'words', entry: 'words' },
  voice: { panel: 'you', entry: 'voice' },
  stats: { panel: 'stats', entry: 'stats' },
  notes: { panel: 'notes', entry: 'notes' },
  calls: { panel: 'calls', entry: 'calls' },
  settings: { panel: 'settings', entry: 'settings' },
  support: { panel: 'support', entry: 'settings' },
  voicemsg: { panel: 'voice', entry: 'voice' },
} as const satisfies Record<string, { panel: Panel; entry: string }>;

export type Screen = keyof typeof SCREENS;
export const SCREEN_NAMES = Object.keys(SCREENS) as Screen[];
export const entryOf = (screen: Screen): Screen => SCREENS[screen].entry;
export const panelOf = (screen: Screen): Panel => SCREENS[screen].panel;

const screenOf = (panel: Panel) => SCREEN_NAMES.find((name) => SCREENS[name].panel === panel);
const isFirstLaunch = (panel: Panel) => panel === 'welcome' || panel === 'auth';

declare module '../u2' {
  interface U2 {
    screen(): Screen;
    show(name: Screen | 'welcome' | 'auth'): void;
    /** Whether the signed-in window is shown. */
    isActive(): boolean;
    /** Whether the first launch is shown. */
    isOb(): boolean;
    /** Says once more where the window stands, now that everybody listens. */
    announce(): void;
  }
}

/** Keeps the window's screens and the engine's panels in step, whichever of them was switched. */
export const joinRouting: Join<'screen' | 'show' | 'isActive' | 'isOb' | 'announce'> = (u2) => {
  const { engine, on, emit } = u2;
  let owner: 'window' | 'firstLaunch' | null = null;
  let screen: Screen = 'home';
  let ownSwitch = false;
  let unreachable = false;
  let mirrored: Panel | null = null;

  function setOwner(next: 'window' | 'firstLaunch') {
    if (next === owner) return;
    owner = next;
    emit('ob', next === 'firstLaunch');
    if (next === 'window') emit('active');
  }

  function openScreen(name: Screen) {
    screen = name;
    const panel = panelOf(name);
    if (engine.panels.currentTab() !== panel) {
      ownSwitch = true;
      try {
        engine.showPanel(panel);
      } finally {
        ownSwitch = false;
      }
    }
    emit('screen', name);
  }

  /** The account's state changes without a switch of panels, and panels switch without a change of the state. */
  function followReach() {
    const now = engine.account.state()?.state === 'unreachable' || engine.panels.currentTab() === 'offline';
    if (now === unreachable) return;
    unreachable = now;
    emit('offline', now);
  }

  function mirror(panel: Panel) {
    const before = mirrored;
    mirrored = panel;
    if (isFirstLaunch(panel)) {
      setOwner('firstLaunch');
      emit('obPanel', panel as 'welcome' | 'auth');
      return;
    }
    followReach();
    const wasFirstLaunch = owner === 'firstLaunch';
    setOwner('window');
    if (ownSwitch) return;
    const name = screenOf(panel);
    if (!name) {
      // The screen was left for the first launch, and is seen again.
      if (wasFirstLaunch) emit('screen', screen);
      return;
    }
    // The service is back, and nothing changes for whoever was here all the time.
    if (before === 'offline' && name === screen) return;
    screen = name;
    emit('screen', name);
  }

  engine.onPanel(mirror);
  on('state', followReach);

  return {
    screen: () => screen,
    show: (name) => (name === 'welcome' || name === 'auth' ? engine.showPanel(name) : openScreen(name)),
    isActive: () => owner === 'window',
    isOb: () => owner === 'firstLaunch',
    announce() {
      setOwner('window');
      emit('screen', screen);
    },
  };
};
