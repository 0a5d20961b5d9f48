/** The choices a person makes, stored as `settings.json`. */
export interface Settings {
  /** An accelerator such as "Control+Space", or "Mouse4" / "Mouse5"; empty for none. */
  globalShortcut: string;
  pushToTalk: boolean;
  preferredMicId: string;
  grantAsked: boolean;
  mouseSideButtons: boolean;
  favoriteLanguages: string[];
  showOverlay: boolean;
  /** The pill stays on screen at rest. */
  pillAlways: boolean;
  playSounds: boolean;
  agentMuted: boolean;
  defaultTone: string;
  defaultAudience: string;
  defaultRole: string;
  sourceLanguage: string;
  /** Empty for no translation. */
  defaultOutputLanguage: string;
  verbatim: boolean;
  privateByDefault: boolean;
  liveDictation: boolean;
  /** "cloud" or "local". */
  listenOn: string;
  /** "fast", "exact" or "max". */
  listenTier: string;
  /** Empty follows `listenTier`. */
  callsTier: string;
  callsFrom: string;
  /** Empty for no translation, null for the interface language. */
  callsTo: string | null;
  callsFromLast: string;
  callsOverlay: boolean;
  callsDub: boolean;
  callsDuck: number;
  callsReply: boolean;
  callsSaidTone: string;
  callsSaidTo: string;
  callsReplyTo: string;
  callsOwnVoice: number;
  callsMine: boolean;
  callsCloud: boolean;
  /** Who used this computer when calls did not name their owner yet; see `ownerOf`. */
  olderCallsOf: string[];
  apiBaseUrl: string;
  launchAtLogin: boolean;
  traitNudgeDismissedDay: string;
  /** "ru>en" to how often. */
  langPairUses: Record<string, number>;
  pinnedLangPairs: string[];
  spotSkips: number;
  spotHiddenWindow: number;
  /** "paste", "type" or "copy". */
  insertMode: string;
  terminalClasses: string[];
  restoreClipboard: boolean;
  /** Empty until the person has chosen one. */
  uiLanguage: string;
  welcomed: boolean;

  /** "dark", "light" or "system"; absent reads as "dark". */
  theme?: string;
  pinnedHistoryIds?: string[];
  /** The page engine gives devices new ids at every start; by its name the chosen one is found again. */
  preferredMicName?: string;
  /** Among those with the same name. */
  preferredMicPlace?: number;
  codeWords?: boolean;
}

/** The store puts in the platform's own shortcut and the build's service address. */
export const DEFAULT_SETTINGS: Readonly<Settings> = {
  globalShortcut: 'Control+Space',
  pushToTalk: true,
  preferredMicId: '',
  grantAsked: false,
  mouseSideButtons: false,
  favoriteLanguages: [],
  showOverlay: true,
  pillAlways: true,
  playSounds: false,
  agentMuted: false,
  defaultTone: 'none',
  defaultAudience: 'none',
  defaultRole: '',
  sourceLanguage: 'auto',
  defaultOutputLanguage: '',
  verbatim: false,
  privateByDefault: false,
  liveDictation: true,
  listenOn: 'cloud',
  listenTier: 'fast',
  callsTier: '',
  callsFrom: 'auto',
  callsTo: null,
  callsFromLast: '',
  callsOverlay: true,
  callsDub: false,
  callsDuck: 0.5,
  callsReply: false,
  callsSaidTone: '',
  callsSaidTo: '',
  callsReplyTo: '',
  callsOwnVoice: 0.3,
  callsMine: false,
  callsCloud: false,
  olderCallsOf: [],
  apiBaseUrl: '',
  launchAtLogin: false,
  traitNudgeDismissedDay: '',
  langPairUses: {},
  pinnedLangPairs: [],
  spotSkips: 0,
  spotHiddenWindow: -1,
  insertMode: 'paste',
  terminalClasses: [
    'gnome-terminal',
    'konsole',
    'xterm',
    'alacritty',
    'kitty',
    'terminator',
    'tilix',
    'wezterm',
    'foot',
    'ghostty',
    'xfce4-terminal',
    'org.gnome.console',
    'org.gnome.terminal',
  ],
  restoreClipboard: true,
  uiLanguage: '',
  welcomed: false,
};

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : value === null ? 'none' : typeof value);

const KINDS: ReadonlyMap<string, readonly string[]> = new Map([
  ...Object.entries(DEFAULT_SETTINGS).map(([key, usual]): [string, string[]] => [key, [kindOf(usual)]]),
  ['callsTo', ['string', 'none']],
  ['theme', ['string']],
  ['preferredMicPlace', ['number']],
  ['pinnedHistoryIds', ['list']],
  ['preferredMicName', ['string']],
  ['codeWords', ['boolean']],
]);

/**
 * What a file or a page gives, without values of another kind than the setting has: one of them could keep the program
 * from starting. Keys that this version does not know stay, for a newer one.
 */
export const usableSettings = (given: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(given).filter(([key, value]) => KINDS.get(key)?.includes(kindOf(value)) ?? true));

/** What the windows may see. A setting that a page is to read has to be added here. */
const PUBLIC_KEYS = [
  'globalShortcut',
  'pushToTalk',
  'preferredMicId',
  'preferredMicName',
  'preferredMicPlace',
  'mouseSideButtons',
  'showOverlay',
  'pillAlways',
  'playSounds',
  'defaultTone',
  'defaultAudience',
  'defaultRole',
  'sourceLanguage',
  'defaultOutputLanguage',
  'verbatim',
  'privateByDefault',
  'liveDictation',
  'listenOn',
  'listenTier',
  'callsTier',
  'callsFrom',
  'callsTo',
  'callsOverlay',
  'callsDub',
  'callsDuck',
  'callsReply',
  'callsSaidTone',
  'callsSaidTo',
  'callsReplyTo',
  'callsOwnVoice',
  'callsMine',
  'callsCloud',
  'apiBaseUrl',
  'launchAtLogin',
  'insertMode',
  'restoreClipboard',
  'uiLanguage',
  'favoriteLanguages',
  'welcomed',
  'langPairUses',
  'pinnedLangPairs',
  'spotSkips',
  'spotHiddenWindow',
  'traitNudgeDismissedDay',
  'pinnedHistoryIds',
  'theme',
] as const satisfies readonly (keyof Settings)[];

export type PublicSettings = Pick<Settings, (typeof PUBLIC_KEYS)[number]>;

export function publicSettings(settings: Settings): PublicSettings {
  const shown: Partial<Record<keyof Settings, unknown>> = {};
  for (const key of PUBLIC_KEYS) if (key in settings) shown[key] = settings[key];
  return shown as PublicSettings;
}
