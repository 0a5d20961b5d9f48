import type { EnvironmentReport } from '../environment';
import type { PublicSettings } from '../settings';
import { answers, type Reply, request } from './define';

export const settingsMethods = {
  saveSettings: request('save-settings', (settings: Partial<PublicSettings>) => settings, answers<PublicSettings>()),
  setHotkeyCapturing: request('set-hotkey-capturing', (capturing: boolean) => capturing, answers<Reply>()),
  getEnvironment: request('get-environment', () => undefined, answers<EnvironmentReport>()),
  getGrantStatus: request('get-grant-status', () => undefined, answers<boolean>()),
  requestGrant: request('request-grant', () => undefined, answers<boolean>()),
  restartApp: request('restart-app', () => undefined, answers<Reply>()),
  getMicAccess: request('get-mic-access', () => undefined, answers<string>()),
  openPrivacyPane: request('open-privacy-pane', (pane: 'microphone' | 'accessibility') => pane, answers<Reply>()),
  installUpdate: request('install-update', () => undefined, answers<Reply>()),
  openDownloadPage: request('open-download-page', () => undefined, answers<Reply>()),
};
