import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import { pause } from '../core/pause';
import type { HistoryApps } from '../insertion/history-apps';
import type { TextInsertion } from '../insertion/insert';
import type { WindowPicker } from '../insertion/window-picker';
import type { AppIcons } from '../platform/app-icons';
import type { PlatformAdapter } from '../platform/contract';
import type { RequestHandlers } from '../shared/channels';
import type { HistoryApp, PasteTarget } from '../shared/records';
import type { Desktop, Displays, Shell, ShellWindow } from '../shell/contract';
import { text, trimmed } from './clean';

export interface InsertionPorts {
  logger: Pick<Logger, 'warn'>;
  platform: Pick<PlatformAdapter, 'id' | 'sessionType' | 'listApps' | 'frontmostAppId'>;
  insert: TextInsertion['insert'];
  picker: WindowPicker;
  historyApps: Pick<HistoryApps, 'all' | 'syncHistoryApps'>;
  icons: AppIcons;
  macBundlePath(id: string): string;
  mainWindow: { window(): ShellWindow | null };
  /** Only on macOS. */
  mac: Shell['mac'];
  displays: Pick<Displays, 'pointer'>;
  applyPillVisibility(): void;
  /** As the person's own copy. */
  copy(text: string): Promise<void>;
  openExternal: Desktop['openExternal'];
}

type InsertionChannels = 'insert-text' | 'windows-list' | 'insert-into' | 'history-apps' | 'share-text';

type Targets = Awaited<ReturnType<RequestHandlers['windows-list']>>;

const SYNC_WAIT_MS = 2500;
const ICONS_WAIT_MS = 2000;
/** A window manager needs it to give the focus back; before that, keys go nowhere. */
const FOCUS_BACK_MS = 180;
const FRONT_CHECKS = 25;
const FRONT_PAUSE_MS = 30;
const FRONT_SETTLE_MS = 60;
const MAIL_TEXT = 1600;

const MAC_PROGRAM = /^ASN:0x[0-9a-f]+-0x[0-9a-f]+:$/i;
const X11_WINDOW = /^0x[0-9a-f]+$/i;

/** Texts of the main window on their way into other programs, and where the dictations went. */
export function insertionHandlers(ports: InsertionPorts): Pick<RequestHandlers, InsertionChannels> {
  const { logger, platform, picker, mainWindow, mac } = ports;

  async function listed(what: string, list: () => Promise<PasteTarget[]>): Promise<Targets> {
    try {
      return { ok: true, windows: await list() };
    } catch (failure) {
      logger.warn(`${what} failed: ${reasonOf(failure)}`);
      return { ok: false, reason: 'failed', windows: [] };
    }
  }

  /** The program that the person was in before this one is in front again. */
  async function stepAside(): Promise<boolean> {
    const made = mainWindow.window();
    const front = async () => (await platform.frontmostAppId?.().catch(() => '')) || '';
    const own = mac && made?.isFocused() ? await front() : '';
    if (made?.isVisible()) made.hide();
    if (!mac) {
      await pause(FOCUS_BACK_MS);
      return true;
    }
    // A window that hides alone would leave this program in front.
    mac.hideApplication();
    let isAside = own === '';
    for (let check = 0; check < FRONT_CHECKS && !isAside; check++) {
      await pause(FRONT_PAUSE_MS);
      isAside = ![own, ''].includes(await front());
    }
    ports.applyPillVisibility();
    if (isAside) await pause(FRONT_SETTLE_MS);
    return isAside;
  }

  /** The window says how to go on by hand. The reason is in words for the log alone. */
  function notInserted(why: string) {
    logger.warn(`manual insert${why}`);
    mainWindow.window()?.show();
    return { ok: false, message: '' };
  }

  return {
    'history-apps': async () => {
      await Promise.race([ports.historyApps.syncHistoryApps(), pause(SYNC_WAIT_MS)]);
      const apps: Record<string, HistoryApp> = ports.historyApps.all();
      const classes = [...new Set(Object.values(apps).map(({ cls }) => text(cls)))].filter(Boolean);
      await ports.icons.warmMac(classes, { bundlePath: ports.macBundlePath, timeoutMs: ICONS_WAIT_MS });
      return { ok: true, apps, icons: Object.fromEntries(classes.map((cls) => [cls, ports.icons.iconFor(cls)])) };
    },

    'windows-list': async () => {
      if (platform.listApps) return listed('windows-list (mac)', picker.listMacApps);
      if (platform.id === 'linux' && platform.sessionType() === 'x11') {
        return listed('windows-list', picker.listOpenWindows);
      }
      return { ok: false, reason: 'unsupported', windows: [] };
    },

    'insert-into': async (asked) => {
      const [wid, words] = [text(asked.wid), text(asked.text)];
      const isKnownForm = (platform.id === 'darwin' ? MAC_PROGRAM : X11_WINDOW).test(wid);
      if (!isKnownForm || !words.trim()) return { ok: false, error: 'bad request' };
      return platform.id === 'darwin' ? picker.insertIntoMacApp(wid, words) : picker.insertIntoWindow(wid, words);
    },

    'insert-text': async (asked) => {
      const words = text(asked);
      if (!words.trim()) return { ok: false };
      if (!(await stepAside())) return notInserted(': no other app came to the front');
      const { ok, method, error } = await ports.insert(words);
      return ok ? { ok } : notInserted(` failed (${method}): ${error || 'unknown'}`);
    },

    'share-text': async (asked) => {
      const words = trimmed(asked);
      if (!words) return { ok: false };
      // A long text does not fit into a mail's address.
      await ports.copy(words);
      if (mac) {
        try {
          mac.shareText(words, ports.displays.pointer());
          return { ok: true };
        } catch (failure) {
          logger.warn(`share menu failed, falling back to mail: ${reasonOf(failure)}`);
        }
      }
      try {
        if (await ports.openExternal(mailTo(words))) return { ok: true };
        logger.warn('share failed: no program took the mail');
        return { ok: false, message: 'Could not share' };
      } catch (failure) {
        logger.warn(`share failed: ${reasonOf(failure)}`);
        return { ok: false, message: reasonOf(failure) };
      }
    },
  };
}

/** Half a character at the cut could not be encoded. */
const mailTo = (words: string) =>
  `mailto:?body=${encodeURIComponent(words.slice(0, MAIL_TEXT).replace(/[\uD800-\uDBFF]$/, ''))}`;
