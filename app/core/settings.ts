import { MURVO_UI_LANGUAGES } from '../shared/languages';
import { type PublicSettings, publicSettings, type Settings, usableSettings } from '../shared/settings';
import { mouseButtonFromAccel } from './constants';
import { reasonOf } from './errors';
import type { Logger } from './logger';
import { isRecord } from './records';
import type { Store } from './store';

/** What changed settings do to a running call. */
export interface CallChanges {
  duckChanged(): void;
  replyLanguageChanged(): void;
  cloudTurnedOn(): void;
  /** They are not wanted any more. */
  hideSubtitles(): void;
  settingsChanged(): void;
}

/** What a changed setting sets going. All are called while the program runs, so each may be joined late. */
export interface SettingsPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  store: Pick<Store, 'DEFAULT_SETTINGS' | 'loadSettings' | 'saveSettings'>;
  pushState(asker: string): void;
  pushEnvironment(): void;
  refreshTray(): void;
  applyWindowGround(): void;
  applyHudVisibility(): void;
  applyLaunchAtLogin(enabled: unknown): void;
  persistClipboard(): void;
  registerToggleHotkey(): void;
  /** Does nothing while the hook runs. */
  startUiohook(): void;
  startPlatformPushToTalk(): void;
  stopPlatformPushToTalk(): void;
  /** A recording that the push-to-talk hold started is ended and dictated. */
  endHeldRecording(): void;
  /** Marks the service as not reached and asks the new address. */
  recheckService(): void;
  readonly calls: CallChanges;
}

const CALL_KEYS = [
  'callsFrom',
  'callsTo',
  'callsOverlay',
  'callsDub',
  'callsReply',
  'callsReplyTo',
  'callsMine',
  'callsCloud',
  'uiLanguage',
] as const satisfies readonly (keyof Settings)[];

const MAX_LANGUAGE_PAIRS = 20;

interface Reaction {
  keys: readonly (keyof Settings)[];
  run(now: Settings): void;
}

/** In the order in which they run. */
function reactionsOf(ports: SettingsPorts): Reaction[] {
  const { logger } = ports;
  return [
    { keys: ['theme'], run: ports.applyWindowGround },
    { keys: ['privateByDefault'], run: ports.persistClipboard },
    { keys: ['globalShortcut'], run: ports.registerToggleHotkey },
    // At once, so that the window shows the shortcut that is really held.
    { keys: ['globalShortcut'], run: ports.pushEnvironment },
    {
      keys: ['globalShortcut'],
      run: (now) => {
        if (mouseButtonFromAccel(now.globalShortcut)) ports.startUiohook();
      },
    },
    {
      keys: ['pushToTalk'],
      run: (now) => {
        if (now.pushToTalk === false) {
          ports.endHeldRecording();
          ports.stopPlatformPushToTalk();
          logger.info('push-to-talk off: fn watch stopped');
        } else {
          ports.startPlatformPushToTalk();
          logger.info('push-to-talk on: fn watch started');
        }
      },
    },
    { keys: ['showOverlay', 'pillAlways'], run: ports.applyHudVisibility },
    { keys: ['launchAtLogin'], run: (now) => ports.applyLaunchAtLogin(now.launchAtLogin) },
    { keys: ['callsDuck'], run: () => ports.calls.duckChanged() },
    { keys: ['callsReplyTo'], run: () => ports.calls.replyLanguageChanged() },
    {
      keys: ['callsCloud'],
      run: (now) => {
        if (now.callsCloud) ports.calls.cloudTurnedOn();
      },
    },
    {
      keys: ['callsOverlay'],
      run: (now) => {
        if (now.callsOverlay === false) ports.calls.hideSubtitles();
      },
    },
    { keys: CALL_KEYS, run: () => ports.calls.settingsChanged() },
    {
      keys: ['apiBaseUrl'],
      run: () => {
        logger.info('api base url changed; re-checking backend');
        ports.recheckService();
      },
    },
  ];
}

export type SettingsKeeper = ReturnType<typeof createSettings>;

/** Holds the live settings. Every change is on disk before anything reacts to it. */
export function createSettings(ports: SettingsPorts) {
  const { logger, store } = ports;
  const reactions = reactionsOf(ports);
  let live: Settings = store.DEFAULT_SETTINGS;
  /** What the window speaks by the system's languages. */
  let guessedLanguage = '';

  /** As the program goes by them: everything speaks one language, also while the person has chosen none. */
  let inForce = live;
  function take(settings: Settings) {
    live = settings;
    inForce = live.uiLanguage ? live : { ...live, uiLanguage: guessedLanguage };
  }

  function keep<Key extends keyof Settings>(key: Key, value: Settings[Key]) {
    take(store.saveSettings({ ...live, [key]: value }));
  }

  function react(before: Settings, incoming: Record<string, unknown>) {
    const changed = (key: keyof Settings) => key in incoming && !Object.is(before[key], live[key]);
    for (const { keys, run } of reactions) {
      if (!keys.some(changed)) continue;
      try {
        run(inForce);
      } catch (failure) {
        // The change is stored, and the others still have to take effect.
        logger.warn(`a changed setting (${keys[0]}) did not take effect: ${reasonOf(failure)}`);
      }
    }
  }

  /** A partial record, from a page as it came. */
  function saveSettings(incoming: unknown): PublicSettings {
    const changes = isRecord(incoming) ? usableSettings(incoming) : {};
    const before = live;
    take(store.saveSettings({ ...live, ...changes }));
    react(before, changes);
    ports.pushState('settings');
    return publicSettings(inForce);
  }

  return {
    /** Replaced on every change: ask again instead of holding it. */
    current: () => inForce,
    load() {
      take(store.loadSettings());
    },
    saveSettings,
    /** Never stored: another day the system may speak another language. */
    languageGuessed(language: unknown) {
      guessedLanguage = MURVO_UI_LANGUAGES.find(([code]) => code === language)?.[0] ?? '';
      take(live);
      ports.refreshTray();
    },

    /** Stores and nothing more. */
    keep,

    /** One choice of the tray, the pill or the program itself. What else it needs, the caller does. */
    saveOne<Key extends keyof Settings>(key: Key, value: Settings[Key]) {
      keep(key, value);
      ports.pushState('choice');
      ports.refreshTray();
    },

    /** Counts the languages of a dictation that worked. Older pairs go before a newcomer with as many uses. */
    rememberLangPair(from: string | undefined, to: string | undefined) {
      const pair = `${from || 'auto'}>${to || 'same'}`;
      const uses = { ...live.langPairUses };
      uses[pair] = (uses[pair] ?? 0) + 1;
      const kept = Object.entries(uses)
        .sort(([, a], [, b]) => b - a)
        .slice(0, MAX_LANGUAGE_PAIRS);
      saveSettings({ langPairUses: Object.fromEntries(kept) });
    },
  };
}
