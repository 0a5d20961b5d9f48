/*
 * Runs a real dictation in a made-up world for tests. The ports read one mutable `world` at the
 * moment they are called, so a test can change the surroundings midway by assigning to its fields.
 * What the dictation does to the outside, such as pill states, pushes to the page, pastes, sounds
 * and log lines, piles up in arrays and maps that come back beside the dictation's own methods.
 * Window events and the screen lock happen when the test calls `emit` or `locks`.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { ownerOf } from '../account/owner';
import { noAgents } from '../agents/testing';
import { callsOff } from '../calls/off-testing';
import { steadyNow } from '../core/steady-clock';
import type { PasteOutcome } from '../insertion/auto-paste';
import type { HistoryFacts } from '../insertion/history-apps';
import { modelsOff } from '../models/off-testing';
import { createAccountCall } from '../service/account-call';
import { createApiClient } from '../service/api-client';
import type { ApiRequest } from '../service/api-request';
import type { AccountState } from '../shared/account';
import { DEFAULT_SETTINGS, type Settings } from '../shared/settings';
import type { ShellWindow, WindowEvents } from '../shell/contract';
import { createDictation, type DictationPorts } from '.';
import { createLocalWords } from './local/words';
import type { LastDictation } from './outcome';
import type { RecordingTrigger } from './recording';

export const PASTED: PasteOutcome = { tried: true, ok: true, method: 'paste', app: { name: 'Editor', cls: 'editor' } };

/** A window whose page loads when the test says so. */
function fakeWindow(hasKeyboard: () => boolean) {
  const listeners = new Map<string, Set<() => void>>();
  // A set holds the listeners of each name, so adding the same function twice still calls it once.
  // The function returned takes it off again.
  const on = (name: string, listener: () => void) => {
    const all = listeners.get(name) ?? new Set();
    listeners.set(name, all.add(listener));
    return () => all.delete(listener);
  };
  return {
    window: { on, hasKeyboard, isVisible: () => true, isMinimised: () => false } as unknown as ShellWindow,
    emit: (name: keyof WindowEvents) => {
      // Goes over a copy, because a listener may unsubscribe itself or others while it runs, as
      // the one in `createRecovered` does once nothing is left to tell.
      for (const listener of [...(listeners.get(name) ?? [])]) listener();
    },
  };
}

interface World {
  token: string | null;
  email: string | null;
  state: AccountState;
  settings: Settings;
  muted: boolean;
  isPillUnderHand: boolean;
  trigger: RecordingTrigger | null;
  /** The main window's page: there, away (no window at all) or dead. */
  page: 'ready' | 'loading' | 'none' | 'dead';
  /** Whether the main window has the keyboard. */
  isInFront: boolean;
  reachable: boolean;
  /** Only some lockers tell of it. */
  lock: 'open' | 'told' | 'silent';
  /** How the next pastes end. */
  paste: PasteOutcome;
}

export interface RigOptions {
  apiRequest: ApiRequest;
  /**
   * Pass the folder of an earlier rig to play a second run that finds what the first left on disk.
   * Without it, each rig gets a fresh temporary folder.
   */
  userData?: string;
  /**
   * Laid over the defaults field by field, but not deeper: a given `settings` replaces the whole
   * object, `apiBaseUrl` included.
   */
  given?: Partial<World>;
  ports?: Partial<DictationPorts>;
}

/** The dictation road with everything around it made up, except the disk and whatever `apiRequest` reaches. */
export function startDictation({ apiRequest, userData, given, ports }: RigOptions) {
  const world: World = {
    token: 'token-1',
    email: 'ada@example.org',
    state: 'main',
    settings: { ...DEFAULT_SETTINGS, apiBaseUrl: 'http://service' },
    muted: false,
    isPillUnderHand: false,
    trigger: null,
    page: 'ready',
    isInFront: false,
    reachable: true,
    lock: 'open',
    paste: PASTED,
    ...given,
  };
  const lines: string[] = [];
  const log = (line: unknown) => void lines.push(String(line));
  // Starts with an idle entry, so a test that compares the whole list has to count it in.
  const pill: { state: string; [extra: string]: unknown }[] = [{ state: 'idle' }];
  const pushed: { push: string; payload: unknown }[] = [];
  const pasted: string[] = [];
  const facts: Record<string, HistoryFacts> = {};
  /** Which program each journal entry went to, as far as the dictation has to tell. */
  const apps: Record<string, string> = {};
  const keys = new Map<string, () => void>();
  const sounds: string[] = [];
  const shown = { last: null as LastDictation | null, window: 0 };
  const { window, emit } = fakeWindow(() => world.isInFront);
  // 0 stands for no successful paste since the target was last noted.
  let pastedAt = 0;
  let tellLocked = () => {};
  let doneTimer: NodeJS.Timeout | undefined;

  // Any state but `done` disarms the timer; otherwise the `idle` due after an earlier `done` would
  // wipe out what the pill shows by then.
  const sendHud: DictationPorts['pill']['sendHud'] = (state, extra) => {
    if (state !== 'done') clearTimeout(doneTimer);
    pill.push({ state, ...extra });
  };

  const logger = { info: log, warn: log, error: log };
  const folder = userData ?? mkdtempSync(path.join(tmpdir(), 'murvo-dictation-'));
  const settings = () => world.settings;
  const session = {
    token: () => world.token,
    email: () => world.email,
    // Worked out from a fixed address, not from `settings`, so a test that changes `apiBaseUrl`
    // keeps the same owner.
    owner: () => (world.email === null ? null : ownerOf(world.email, 'http://service')),
  };
  const handleUnauthorized = (sent: string) => {
    // A refusal counts only for the token still in use. If `token-1` is refused after the world
    // has moved on to `token-2`, the newer sign-in stays.
    if (sent !== world.token) return;
    Object.assign(world, { token: null, email: null, state: 'auth' });
  };
  const apiClient = createApiClient(apiRequest);
  const accountCall = createAccountCall({ session, settings, handleUnauthorized });

  const dictation = createDictation({
    logger,
    // Texts come out as their keys, so a test expects `hudRetrying` and not a sentence.
    t: (key) => key,
    userData: folder,
    settings,
    session,
    account: {
      state: () => world.state,
      accountCanAct: () => world.token !== null,
      setState: (next) => {
        world.state = next;
      },
      refreshAccount: async () => {},
      // Leads out of `unreachable` only; somebody signed out stays in `auth`.
      pollHealth: async () => {
        if (world.state === 'unreachable') world.state = 'main';
      },
      reachable: () => world.reachable,
      handleUnauthorized,
    },
    apiRequest,
    accountCall,
    apiClient,
    mainWindow: {
      // One and the same window object through `ready`, `loading` and `dead`, so listeners outlive
      // a reload. To finish a load, set `world.page` to `ready` first and then emit `page-loaded`:
      // a listener that asks `rendererReady` would otherwise still hear no.
      window: () => (world.page === 'none' ? null : window),
      rendererReady: () => world.page === 'ready',
      revive: () => {
        if (world.page === 'dead') world.page = 'loading';
      },
      create: () => {
        world.page = 'loading';
      },
      show: () => {
        shown.window += 1;
      },
      send: (push, payload) => void pushed.push({ push, payload }),
    },
    shortcuts: {
      // `Map.set` gives back the map, so this is true every time: no accelerator is ever refused,
      // and a second action for the same one replaces the first.
      register: (accelerator, action) => Boolean(keys.set(accelerator, action)),
      unregister: (accelerator) => void keys.delete(accelerator),
    },
    lostSound: { isLost: async () => false, found: () => {}, renew: async () => {} },
    playSound: (name) => void sounds.push(name),
    triggers: {
      recordingTrigger: () => world.trigger,
      resetPttState: () => {
        world.trigger = null;
      },
    },
    pill: {
      sendHud,
      hudLastState: () => (pill.at(-1)?.state ?? 'idle') as ReturnType<DictationPorts['pill']['hudLastState']>,
      clearHudDoneTimer: () => clearTimeout(doneTimer),
      isUnderHand: () => world.isPillUnderHand,
      armHudDoneTimer: (ms) => {
        doneTimer = setTimeout(() => sendHud('idle'), ms);
      },
      dictationMuted: () => world.muted,
      hudLevel: () => {},
    },
    platform: { focusedWindowClass: async () => 'editor' },
    ownSession: {
      // With `silent`, this says no while `looksLocked` says yes, so the lock is found only by
      // asking the latter.
      isLocked: () => world.lock === 'told',
      looksLocked: async () => world.lock !== 'open',
      onLocked(listener) {
        tellLocked = listener;
        return () => {};
      },
    },
    insertion: {
      notePasteTarget: () => {
        pastedAt = 0;
      },
      pastedAt: () => pastedAt,
    },
    paste: {
      autoPaste: async (text) => {
        pasted.push(text);
        // The text is noted whatever the outcome, but only a paste that went well sets the time.
        // With `world.paste.ok` false, `pasted` grows and `pastedAt` stays as it was.
        if (world.paste.ok) pastedAt = steadyNow();
        return world.paste;
      },
      busy: () => 0,
    },
    prepareCodeWords: () => {},
    agents: noAgents,
    reply: callsOff,
    ear: modelsOff.ear,
    words: createLocalWords({ logger, userData: folder, session, accountCall, apiClient }),
    prepareInsertion: () => {},
    isOnClipboard: async () => true,
    iconFor: () => null,
    rememberHistoryApp: (id, { name }) => {
      apps[id] = name;
    },
    rememberHistoryFacts: (id, fact) => {
      facts[id] = fact;
    },
    setLastDictation: (last) => {
      shown.last = last;
    },
    rememberLangPair: () => {},
    ...ports,
  });

  return {
    ...dictation,
    world,
    lines,
    pill,
    /** What the pill shows. */
    hud: () => pill.at(-1),
    pushes: () => pushed.map(({ push }) => push),
    pushed,
    pasted,
    facts,
    apps,
    keys,
    sounds,
    shown,
    emit,
    // The world changes before the listener is told, so one that asks `isLocked` at once gets yes.
    locks(): void {
      world.lock = 'told';
      tellLocked();
    },

    /** The number by which the page knows the recording that began last. */
    serial(): number {
      // Needs a recording to have begun: with no `rec-start` pushed yet, reading the serial
      // throws.
      const start = pushed.findLast(({ push }) => push === 'rec-start')?.payload;
      return (start as { serial: number }).serial;
    },
  };
}

export type Rig = ReturnType<typeof startDictation>;
