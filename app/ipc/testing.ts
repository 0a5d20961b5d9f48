import { vi } from 'vitest';
import { createService } from '../../dev/service/service';
import { createSignIn } from '../account/sign-in';
import { noAgents } from '../agents/testing';
import { callsOff } from '../calls/off-testing';
import { createBackground } from '../core/background';
import { modelsOff } from '../models/off-testing';
import { createAccountCall } from '../service/account-call';
import { createApiClient } from '../service/api-client';
import { connectionPool, createApiRequest } from '../service/api-request';
import { createAuthedCall } from '../service/replies';
import { createFetchSound } from '../service/sound-request';
import { createWordsCalls } from '../service/words-calls';
import { DEFAULT_SETTINGS, type Settings } from '../shared/settings';
import type { MacShell, Rectangle } from '../shell/contract';
import { createMainHandlers, type MainHandlerPorts } from '.';
import { createAddDictionaryTerm } from './dictionary';
import { createVoiceClips } from './voice-clips';

export const TOKEN = 'token-1';
/** Nobody listens there. */
export const NOWHERE = 'http://127.0.0.1:1';

export type Rig = Awaited<ReturnType<typeof startHandlers>>;

interface Given extends Partial<MainHandlerPorts> {
  /** On macOS. */
  mac?: Partial<MacShell>;
  downloads?: string;
}

/** The handlers over the small service; the desktop and the other modules are made up. */
export async function startHandlers({ mac, downloads = '/nowhere', ...given }: Given = {}) {
  const service = await createService({ port: 0 });
  const settings: Settings = { ...DEFAULT_SETTINGS, apiBaseUrl: service.url };
  const world = {
    token: TOKEN as string | null,
    anonymous: false,
    settings,
    log: [] as string[],
    /** What the handlers did beside asking the service. */
    done: [] as string[],
    workArea: { x: 0, y: 0, width: 1600, height: 1000 },
    bounds: { x: 100, y: 100, width: 800, height: 700 } as Rectangle,
    maximised: false,
    /** The file that the person picks in a dialog. */
    picked: null as string | null,
  };
  const note = (line: string) => void world.done.push(line);
  const log = (level: string) => (line: unknown) => void world.log.push(`${level} ${line}`);
  const logger = { init() {}, info: log('INFO'), warn: log('WARN'), error: log('ERROR') };

  const session = {
    token: () => world.token,
    email: () => 'ada@example.org',
    owner: () => 'ada',
    securelyStored: () => true,
    checkKeyring() {},
    restore() {},
    keyringUnlocked() {},
    signIn(token: string) {
      world.token = token;
    },
    keepRenewed() {},
    clear() {},
  };
  const pool = connectionPool();
  const deviceIdentity = { current: () => 'device-1' };
  const apiClient = createApiClient(createApiRequest({ logger, deviceIdentity, session, pool }));
  const account = {
    accountCanAct: () => world.token !== null && !world.anonymous,
    handleUnauthorized(token: string) {
      note(`signed out ${token}`);
      world.token = null;
    },
    refreshAccount: async () => note('account read'),
    accountInfo: () => null,
    pushState: (asker: string) => note(`state pushed by ${asker}`),
    stateSnapshot: () => ({ state: 'main' }),
    reachable: () => true,
    signOut: (next: string) => note(`state ${next}`),
  } as unknown as MainHandlerPorts['account'];
  const current = () => world.settings;
  const inTheirName = { session, settings: current, handleUnauthorized: account.handleUnauthorized };
  const authedCall = createAuthedCall(inTheirName);
  const words = createWordsCalls({ logger, authedCall, apiClient });
  const t = (key: string) => key;

  const window = {
    isMaximised: () => world.maximised,
    maximise: () => note('maximise'),
    restore: () => note('restore'),
    minimise: () => note('minimise'),
    isVisible: () => true,
    isFocused: () => true,
    hide: () => note('hide'),
    show: () => note('show'),
    bounds: () => world.bounds,
    setBounds(bounds: Partial<Rectangle>) {
      world.bounds = { ...world.bounds, ...bounds };
    },
    startFileDrag: (file: string) => note(`drag ${file}`),
  };
  const desktop = {
    openExternal: vi.fn(async (address: string) => {
      note(`open ${address}`);
      return true;
    }),
    reveal: async (file: string) => {
      note(`reveal ${file}`);
      return true;
    },
  };
  const shell = {
    app: {
      quit: () => note('quit'),
      relaunch: () => note('relaunch'),
      exit: (code: number) => note(`exit ${code}`),
      folders: { downloads },
    },
    displays: { matching: () => ({ workArea: world.workArea }), pointer: () => ({ x: 0, y: 0 }) },
    clipboard: { write: (content: object) => note(`clipboard ${JSON.stringify(content)}`) },
    dialogs: {
      openFile: async () => world.picked,
      saveFile: async (_window: unknown, { suggestedPath }: { suggestedPath: string }) => {
        note(`save as ${suggestedPath}`);
        return world.picked;
      },
    },
    desktop,
    mac,
  } as unknown as MainHandlerPorts['shell'];

  const handlers = createMainHandlers({
    logger,
    background: createBackground(logger),
    t,
    settings: {
      current,
      saveSettings: (changes: unknown) => ({ ...world.settings, ...(changes as object) }),
      rememberLangPair: (from: string, to: string) => note(`pair ${from || 'auto'}>${to || 'same'}`),
    } as unknown as MainHandlerPorts['settings'],
    session,
    account,
    signIn: createSignIn({ logger, texts: { t }, apiClient, session, settings: current, account }),
    googleSignIn: async (merge) => ({ ok: false, message: `google ${merge}` }),
    fetchSound: createFetchSound({ pool, deviceIdentity, session, settings: current }),
    voiceClips: createVoiceClips(downloads),
    accountCall: createAccountCall(inTheirName),
    authedCall,
    apiClient,
    words,
    rolesChanged: () => note('roles changed'),
    ownWordsChanged() {},
    addDictionaryTerm: createAddDictionaryTerm({ logger, words, apiClient, ownWordsChanged() {} }),
    shell,
    mainWindow: { window: () => window, putAway: () => note('put away') } as unknown as MainHandlerPorts['mainWindow'],
    platform: { id: 'linux', sessionType: () => 'x11' },
    agents: noAgents,
    calls: callsOff,
    models: modelsOff,
    warmLocal() {},
    recording: { beginRecording: () => note('begin'), endRecording: () => note('end') },
    clipboard: {
      leave: async (text, write = (own: string) => note(`own clip ${own}`)) => write(text),
    },
    copy: async (text) => note(`copy ${text}`),
    forgetClips: () => note('clips forgotten'),
    insert: async (text) => {
      note(`insert ${text}`);
      return { ok: true, method: 'xtest' };
    },
    autoPaste: async (text) => {
      note(`paste ${text}`);
      return { tried: true, ok: true, method: 'xtest', app: null };
    },
    picker: {
      listOpenWindows: async () => [],
      listMacApps: async () => [],
      insertIntoWindow: async (wid, text) => {
        note(`into ${wid} ${text}`);
        return { ok: true, error: '' };
      },
      insertIntoMacApp: async () => ({ ok: true, error: '' }),
    },
    historyApps: { all: () => ({}), syncHistoryApps: async () => false },
    icons: { iconFor: (cls) => `icon of ${cls}`, warmMac: async () => {} },
    macBundlePath: () => '',
    appIconImage: () => ({}) as ReturnType<MainHandlerPorts['appIconImage']>,
    applyPillVisibility: () => note('pill'),
    installUpdate: () => false,
    ...given,
  });

  const requests = handlers.requests as unknown as Record<string, (payload?: unknown) => unknown>;
  return {
    world,
    service,
    handlers,
    ask: async (channel: string, payload: unknown = {}): Promise<unknown> => requests[channel]?.(payload),
    /** Every request since the last look, as "GET /v1/history?limit=50", with what it sent. */
    asked() {
      const { requests } = service.control;
      const lines = requests.map(({ method, path, query, json }) => {
        const line = `${method} ${path}${query && `?${query}`}`;
        return json === undefined ? line : ([line, json] as const);
      });
      requests.length = 0;
      return lines;
    },
    async end() {
      await service.close();
      await pool.close();
    },
  };
}
