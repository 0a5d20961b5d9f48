import { DEFAULT_API_BASE_URL } from '../core/constants';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { SettingsKeeper } from '../core/settings';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import type { Shell } from '../shell/contract';
import { text } from './clean';

export interface SystemPorts {
  logger: Pick<Logger, 'info' | 'error'>;
  settings: Pick<SettingsKeeper, 'current' | 'saveSettings'>;
  app: Pick<Shell['app'], 'quit' | 'relaunch' | 'exit'>;
  /** Only on macOS. */
  mac: Shell['mac'];
  openInBackground(address: string): void;
  /** False: there is no downloaded version, or it could not be started. */
  installUpdate(): boolean;
}

type SystemChannels =
  | 'save-settings'
  | 'get-mic-access'
  | 'open-privacy-pane'
  | 'restart-app'
  | 'install-update'
  | 'app-quit'
  | 'open-external';

const PRIVACY_PANES = new Map<unknown, string>([
  ['microphone', 'Privacy_Microphone'],
  ['accessibility', 'Privacy_Accessibility'],
]);
const STACK_LINES = 6;
const REPORTS_A_MINUTE = 30;

/** The address in its plain form when it lies on one of these sites. */
export function addressOnSites(address: unknown, sites: readonly string[]): string | null {
  const asked = webAddress(text(address));
  return asked && sites.some((site) => webAddress(site)?.origin === asked.origin) ? asked.href : null;
}

function webAddress(address: string): URL | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  // Other schemes all have the same origin: "null".
  return url.protocol === 'https:' || url.protocol === 'http:' ? url : null;
}

/** The program as a whole, and what it may open outside of itself. */
export function systemHandlers(ports: SystemPorts): Pick<RequestHandlers, SystemChannels> {
  const { logger, settings, app, mac } = ports;
  return {
    'save-settings': settings.saveSettings,
    'get-mic-access': () => {
      try {
        return { ok: true, status: mac?.microphoneAccess() ?? '' };
      } catch {
        return { ok: false, status: '' };
      }
    },
    'open-privacy-pane': (pane) => {
      const name = PRIVACY_PANES.get(pane);
      if (!mac || !name) return { ok: false };
      ports.openInBackground(`x-apple.systempreferences:com.apple.preference.security?${name}`);
      return { ok: true };
    },
    'restart-app': () => {
      logger.info('relaunching to pick up the accessibility grant');
      app.relaunch();
      app.exit(0);
    },
    'install-update': () => ({ ok: ports.installUpdate() }),
    'app-quit': () => {
      app.quit();
      return { ok: true };
    },
    'open-external': (address) => {
      const known = addressOnSites(address, [settings.current().apiBaseUrl, DEFAULT_API_BASE_URL]);
      if (!known) return { ok: false };
      ports.openInBackground(known);
      return { ok: true };
    },
  };
}

export function errorReports(logger: Pick<Logger, 'error'>): Pick<OneWayHandlers, 'renderer-error'> {
  let minute = 0;
  let reports = 0;
  return {
    'renderer-error': (info) => {
      const now = Math.floor(Date.now() / 60_000);
      if (now !== minute) [minute, reports] = [now, 0];
      // A page that fails with every frame would fill the disk.
      if (++reports > REPORTS_A_MINUTE) return;
      const { message, where, stack } = isRecord(info) ? info : {};
      const place = text(where) && ` @ ${text(where)}`;
      const calls = text(stack) && `\n${text(stack).split('\n').slice(0, STACK_LINES).join('\n')}`;
      logger.error(`renderer: ${text(message) || 'unknown'}${place}${calls}`);
    },
  };
}
