import type { StateSnapshot } from '../../shared/account';
import type { PublicSettings } from '../../shared/settings';
import { createAnnouncer } from '../kit/announcer';
import { localDate } from '../kit/day';
import { type Choices, followSettings } from './choices';
import { isInsideApp, isPanel, type Panel, type Panels } from './panels';

export interface AccountPorts {
  choices: Pick<Choices, 'restore'>;
  panels: Pick<Panels, 'currentTab' | 'afterOutage'>;
  showPanel(panel: Panel): void;
  /** Writes a page-wide style value. */
  setStyle(name: string, value: string): void;
  /** Resolves when they are stored. */
  saveSettings(changed: Partial<PublicSettings>): Promise<unknown>;
}

export type Account = ReturnType<typeof createAccount>;

const RETRY_MS = 5000;

/** The address to show. A silent account of this device has a made-up one. */
export function accountMail(state: Pick<StateSnapshot, 'account' | 'email'> | null): string {
  const account = state?.account;
  // A start without the service knows only who had signed in.
  if (!account) return state?.email ?? '';
  return account.anonymous ? '' : (account.email ?? '');
}

/** The page's copy of the last state that the main process told, and the panel that follows from it. */
export function createAccount(ports: AccountPorts) {
  let state: StateSnapshot | null = null;
  let settings: Partial<PublicSettings> = {};
  /** As they were told last, without what the page has changed since. */
  let toldSettings: Partial<PublicSettings> = {};
  const settingsChanged = createAnnouncer('settings');

  function route(next: StateSnapshot): Panel | null {
    if (!next.settings.welcomed) return 'welcome';
    // Without the service too, the window is for those who are signed in: it still holds what the last account left there.
    if (next.state === 'auth' || (next.state === 'unreachable' && next.email === null)) return 'auth';
    if (next.state === 'unreachable') return 'offline';
    const open = ports.panels.currentTab();
    if (open === 'offline') return ports.panels.afterOutage();
    return isInsideApp(open) ? null : 'dictate';
  }

  function pinnedIds(): readonly string[] {
    const saved: unknown = settings.pinnedHistoryIds;
    return Array.isArray(saved) ? saved : [];
  }

  const account = {
    state: () => state,
    settings: (): Readonly<Partial<PublicSettings>> => settings,
    /** After each state, and at once after a change made in this window. */
    onSettings: settingsChanged.hear,
    /** Runs when one setting has another value than before, wherever it was changed. */
    onSetting(name: keyof PublicSettings, run: () => void) {
      const read = () => JSON.stringify(settings[name]);
      let before = read();
      return settingsChanged.hear(() => {
        if (read() === before) return;
        before = read();
        run();
      });
    },

    applyState(next: StateSnapshot) {
      state = next;
      settings = { ...next.settings };
      followSettings(ports.choices, next.settings, toldSettings);
      toldSettings = next.settings;
      settingsChanged.tell();
      // The offline screen's bar runs once across until the next try.
      ports.setStyle('--offline-sweep', `${next.retryInMs ?? RETRY_MS}ms`);
      const panel = route(next);
      if (panel) ports.showPanel(panel);
    },

    /** A section that was asked for outside the window. Whoever has to sign in first sees none. */
    openTab(name: string) {
      const stands = state && route(state);
      if (isPanel(name) && stands !== 'welcome' && stands !== 'auth') ports.showPanel(name);
    },

    /** Holds here at once; the next state confirms it or brings the stored value back. */
    saveSettings(changed: Partial<PublicSettings>): Promise<unknown> {
      settings = { ...settings, ...changed };
      const stored = ports.saveSettings(changed);
      settingsChanged.tell();
      return stored;
    },
    pinnedIds,
    /** The invitation to answer the day's questions has been seen. */
    dismissTraitNudge: () => account.saveSettings({ traitNudgeDismissedDay: localDate() }),
  };
  return account;
}
