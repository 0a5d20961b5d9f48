import type { AccountInfo, StateSnapshot } from '../../shared/account';
import type { PublicSettings } from '../../shared/settings';
import { createAnnouncer } from '../kit/announcer';
import { type Choices, followSettings } from './choices';
import { isInsideApp, type Panel } from './panels';

export interface AccountPorts {
  choices: Pick<Choices, 'restore'>;
  applyI18n(language: string): void;
  applyTheme(): void;
  currentTab(): Panel;
  showPanel(panel: Panel): void;
  /** Writes a page-wide style value. */
  setStyle(name: string, value: string): void;
  saveSettings(changed: Partial<PublicSettings>): void;
}

export type Account = ReturnType<typeof createAccount>;

const RETRY_MS = 5000;

/** The address to show. A silent account of this device has a made-up one. */
export const accountMail = (account: AccountInfo | null | undefined) =>
  (account && !account.anonymous && account.email) || '';

/** The page's copy of the last state that the main process told, and the panel that follows from it. */
export function createAccount(ports: AccountPorts) {
  let state: StateSnapshot | null = null;
  let settings: Partial<PublicSettings> = {};
  /** As they were told last, without what the page has changed since. */
  let toldSettings: Partial<PublicSettings> = {};
  const settingsChanged = createAnnouncer('settings');

  function route(next: StateSnapshot): Panel | null {
    if (!next.settings.welcomed) return 'welcome';
    if (next.state === 'unreachable') return 'offline';
    if (next.state === 'auth') return 'auth';
    return isInsideApp(ports.currentTab()) ? null : 'dictate';
  }

  return {
    state: () => state,
    settings: (): Readonly<Partial<PublicSettings>> => settings,
    /** After each state, and at once after a change made in this window. */
    onSettings: settingsChanged.hear,

    applyState(next: StateSnapshot) {
      state = next;
      settings = { ...next.settings };
      followSettings(ports.choices, next.settings, toldSettings);
      toldSettings = next.settings;
      if (settings.uiLanguage) ports.applyI18n(settings.uiLanguage);
      ports.applyTheme();
      settingsChanged.tell();
      // The offline screen's bar runs once across until the next try.
      ports.setStyle('--offline-sweep', `${next.retryInMs ?? RETRY_MS}ms`);
      const panel = route(next);
      if (panel) ports.showPanel(panel);
    },

    /** Holds here at once; the next state confirms it or brings the stored value back. */
    saveSettings(changed: Partial<PublicSettings>) {
      settings = { ...settings, ...changed };
      ports.saveSettings(changed);
      settingsChanged.tell();
    },
  };
}
