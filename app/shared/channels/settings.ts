import type { EnvironmentReport } from '../environment';
import type { PublicSettings } from '../settings';
import { answers, type Outcome, oneWay, type Reply, request } from './define';

export const settingsMethods = {
  saveSettings: request('save-settings', (settings: Partial<PublicSettings>) => settings, answers<PublicSettings>()),
  /** What the window speaks while no language is chosen. */
  languageGuessed: oneWay('language-guessed', (language: string) => language),
  setHotkeyCapturing: request('set-hotkey-capturing', (capturing: boolean) => capturing, answers<Reply>()),
  getEnvironment: request('get-environment', () => undefined, answers<EnvironmentReport>()),
  getGrantStatus: request('get-grant-status', () => undefined, answers<boolean>()),
  requestGrant: request('request-grant', () => undefined, answers<boolean>()),
  /** The program ends before it could answer. */
  restartApp: request('restart-app', () => undefined, answers<void>()),
  /** "granted", "denied", "restricted", "not-determined"; empty where the system keeps no such switch. */
  getMicAccess: request('get-mic-access', () => undefined, answers<{ ok: boolean; status: string }>()),
  openPrivacyPane: request('open-privacy-pane', (pane: 'microphone' | 'accessibility') => pane, answers<Outcome>()),
  installUpdate: request('install-update', () => undefined, answers<Outcome>()),
  openDownloadPage: request('open-download-page', () => undefined, answers<Outcome>()),
};
