/*
 * Answers the requests of the pill's page. Six groups of handlers are merged into one table, and
 * the function that createPillVerbs returns looks the verb up there, sees to it that the payload
 * is an object and calls the handler. The fields of a payload are not checked on that way, so the
 * handlers narrow them or pass them on as they came. Recordings, settings and visibility live
 * behind the ports. Verbs that put the pill to rest go through toRest, which first asks whether a
 * recording is open.
 */
import type { CallSubtitles } from '../calls';
import type { Background } from '../core/background';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { InputResult } from '../platform/contract';
import type { ApiClient } from '../service/api-client';
import type { AuthedCall } from '../service/replies';
import type { Untrusted } from '../shared/channels/define';
import type { Settings } from '../shared/settings';
import { isVerb, type PillVerbs, type VerbName } from '../shared/verbs';
import type { Menus } from '../shell/contract';
import type { MainWindow } from '../window/main-window';
import type { TrayIcon } from '../window/tray';
import { createHubMenu, type HubMenuPorts } from './hub-menu';
import type { PillAgents, PillDictation } from './neighbours';
import type { PillStates } from './state-message';
import type { PillVisibility } from './visibility';
import type { PillWindow } from './window';

/**
 * Includes the ports of the hub menu because the whole object is handed on to createHubMenu.
 */
export interface PillVerbPorts extends HubMenuPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  background: Background;
  window: PillWindow;
  visibility: PillVisibility;
  states: PillStates;
  dictation: PillDictation;
  agents: PillAgents;
  calls: CallSubtitles;
  saveSettings(changes: Partial<Settings>): unknown;
  saveOne(key: (typeof CHOICES)[keyof typeof CHOICES]['key'], value: string): void;
  /** Into the window that has the keyboard. */
  insert(text: string): Promise<InputResult>;
  /** To stay, also when an insertion is still to give an older clip back. */
  copy(text: string): unknown;
  authedCall: AuthedCall;
  apiClient: Pick<ApiClient, 'noteCreate'>;
  addDictionaryTerm(term: string, asker: string): Promise<PillVerbs['dict-add']['reply']>;
  setModel(family: string): Promise<unknown>;
  /** Nobody sees the pill. */
  looksLocked(): Promise<boolean>;
  /** A press on the pill has reached no other program. */
  pressed(): void;
  menus: Pick<Menus, 'popup'>;
  tray: HubMenuPorts['tray'] & Pick<TrayIcon, 'template'>;
  mainWindow: Pick<MainWindow, 'show' | 'openTab'>;
}

/**
 * Demands a handler for each verb, so a new verb does not compile until one of the groups below
 * supplies it.
 */
type Handlers = {
  [Name in VerbName]: (
    payload: Untrusted<PillVerbs[Name]['payload']>,
  ) => PillVerbs[Name]['reply'] | Promise<PillVerbs[Name]['reply']>;
};

/**
 * The same object goes out with many answers, so nobody who receives it may change it.
 */
const DONE = { ok: true } as const;
const TABS = ['dictate', 'history', 'words', 'you', 'stats', 'notes', 'settings', 'calls'];
const SLOW_DRAWING_MS = 120;

/**
 * Anything but a string becomes an empty one, so handlers can trim and cut what the page sent
 * without a check of their own.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Gives the answer to everything that the pill's page may ask for. */
export function createPillVerbs(ports: PillVerbPorts): (request: unknown) => unknown {
  // With equal names the later group would win. The groups share no verb, so their order does not
  // matter.
  const handlers: Handlers = {
    ...windowVerbs(ports),
    ...dictationVerbs(ports),
    ...textVerbs(ports),
    ...choiceVerbs(ports),
    ...callVerbs(ports),
    ...agentVerbs(ports),
  };
  return (request) => {
    // A request that is no record leaves the verb undefined and is refused below, where
    // destructuring null would throw.
    const { verb, payload } = isRecord(request) ? request : {};
    if (typeof verb !== 'string' || !isVerb(verb)) return { ok: false, error: 'unknown verb' };
    // The handlers take different payloads, so their type is widened for this one call. A payload
    // that is missing or no record becomes {}, which every handler can take apart.
    const handle: (payload: object) => unknown = handlers[verb];
    return handle(isRecord(payload) ? payload : {});
  };
}

type Some<Name extends VerbName> = Pick<Handlers, Name>;

/** A late request of the page must not hide that the microphone is open. */
const toRest = ({ dictation }: PillVerbPorts) => {
  if (!dictation.recordingActive()) dictation.rest();
};

function windowVerbs(
  ports: PillVerbPorts,
): Some<'hover' | 'pressed' | 'size' | 'drawn' | 'menu' | 'hide-hour' | 'mute'> {
  const { logger, window, visibility, states } = ports;
  return {
    hover({ over, card, chip }) {
      if (!window.window()) return { ok: false };
      // Only the boolean true counts: a missing field, 1 or "true" means false.
      visibility.hover({ over: over === true, card: card === true, chip: chip === true });
      return DONE;
    },
    pressed() {
      ports.pressed();
      return DONE;
    },
    size(request) {
      window.resize(request);
      return DONE;
    },
    drawn({ state, ms }) {
      // A missing or unreadable number gives NaN and then 0, which is below the limit and is not
      // logged.
      const took = Math.round(Number(ms)) || 0;
      // This goes into the log, so whatever the page sends is held to 12 characters.
      const shown = text(state).slice(0, 12);
      if (took >= SLOW_DRAWING_MS) logger.info(`pill: «${shown}» drawn ${took} ms after it was sent`);
      return DONE;
    },
    menu() {
      const made = window.window();
      if (made)
        ports.background("the pill's menu could not be built", () => ports.menus.popup(made, ports.tray.template()));
      return DONE;
    },
    'hide-hour'() {
      // Visibility depends on the state shown, so it is worked out last. Before toRest it would be
      // judged by a state that is about to go.
      visibility.hideForAnHour();
      toRest(ports);
      visibility.applyHudVisibility();
      return DONE;
    },
    mute({ on }) {
      // The answer carries the value that was set, not the one that was sent, so the page can show
      // how things stand after an odd request too.
      const muted = on === true;
      states.mute(muted);
      logger.info(`microphone switched ${muted ? 'off' : 'on'} from the pill`);
      return { ok: true, muted };
    },
  };
}

function dictationVerbs(
  ports: PillVerbPorts,
): Some<'accept' | 'cancel' | 'close' | 'retry' | 'toggle' | 'open' | 'open-tab'> {
  const { dictation } = ports;
  return {
    accept() {
      dictation.endRecording();
      return DONE;
    },
    cancel() {
      // The abort has to come first: toRest does nothing while a recording is active, so in the
      // other order the pill would stay as it was.
      dictation.abortRecordingIfActive();
      toRest(ports);
      return DONE;
    },
    close() {
      toRest(ports);
      return DONE;
    },
    retry() {
      // Null alone means that nothing was kept. The resending runs in the background, so this
      // answer says only that it was begun, not that it worked.
      if (dictation.keptForRetry() !== null) {
        const resend = () => dictation.resendKept('Retry on the pill', true);
        ports.background('resending the kept recording failed', resend);
        return DONE;
      }
      // Rest comes before the toggle, so the resting state does not replace what the new recording
      // puts on the pill.
      toRest(ports);
      dictation.toggleRecording();
      return DONE;
    },
    toggle() {
      dictation.toggleRecording();
      return DONE;
    },
    open() {
      ports.mainWindow.show();
      toRest(ports);
      return DONE;
    },
    'open-tab'({ tab }) {
      // Yields the name from the list or undefined, never the page's own value, so openTab gets
      // nothing but known sections.
      const known = TABS.find((name) => name === tab);
      ports.mainWindow.openTab(known ?? 'dictate');
      return DONE;
    },
  };
}

function textVerbs(
  ports: PillVerbPorts,
): Some<'insert' | 'copy' | 'note' | 'dict-add' | 'paste-last' | 'copy-last' | 'restyle'> {
  const { last } = ports;
  // Only ok goes back to the page, without the method of the insertion.
  const insert = async (words: string) => ({ ok: (await ports.insert(words)).ok });
  return {
    // The trimmed text serves only to find out whether there is any. What is inserted keeps its
    // spaces and line breaks at both ends.
    insert: async ({ text: words }) => (text(words).trim() ? insert(text(words)) : { ok: false }),
    async copy({ text: words }) {
      await ports.copy(text(words));
      return DONE;
    },
    async note({ text: words, historyId }) {
      const source = text(historyId).trim();
      // Spreading an empty source adds nothing, so the field is left out instead of being sent
      // empty.
      const note = { title: '', body: text(words), ...(source && { source_history_id: source }) };
      const reply = await ports.authedCall((base, token) => ports.apiClient.noteCreate(base, token, note), {});
      if (reply.ok) return DONE;
      if (reply.message) ports.logger.warn(`hud note failed: ${reply.message}`);
      return { ok: false };
    },
    'dict-add': ({ term }) => ports.addDictionaryTerm(text(term).trim(), 'hud-call'),
    async 'paste-last'() {
      const words = last.current().text;
      return words.trim() ? insert(words) : { ok: false, error: 'empty' };
    },
    async 'copy-last'() {
      const words = last.current().text;
      // Checked before copying, so an empty dictation does not replace what the clipboard holds.
      if (!words.trim()) return { ok: false, error: 'empty' };
      await ports.copy(words);
      return DONE;
    },
    async restyle({ kind, id }) {
      // Spelling the four names out also narrows the type of kind for the call below.
      if (kind !== 'tone' && kind !== 'audience' && kind !== 'role' && kind !== 'lang') return { ok: false };
      return last.restyle(kind, text(id));
    },
  };
}

/** What each row of the pill's menu sets for the next dictations, and the id under which it lists "nothing". */
const CHOICES = {
  lang: { key: 'defaultOutputLanguage', none: 'same' },
  tone: { key: 'defaultTone', none: '' },
  audience: { key: 'defaultAudience', none: '' },
  role: { key: 'defaultRole', none: 'none' },
} as const;

function choiceVerbs(ports: PillVerbPorts): Some<'lists' | 'hub' | 'set' | 'set-model'> {
  const hubMenu = createHubMenu(ports);
  return {
    lists: async ({ kind }) => ({ ok: true, items: await ports.lists.hudList(text(kind)) }),
    hub: async () => ({ ok: true, muted: ports.states.dictationMuted(), ...(await hubMenu()) }),
    set({ kind, id }) {
      // Only these four names may be looked up in CHOICES. An inherited one such as "constructor"
      // would otherwise be found there as well.
      if (kind !== 'lang' && kind !== 'tone' && kind !== 'audience' && kind !== 'role') return { ok: false };
      const { key, none } = CHOICES[kind];
      // For a role "none" and for a language "same" are stored as an empty string, while "hye" is
      // stored as it is. An id that is no string also clears the choice.
      ports.saveOne(key, id === none ? '' : text(id));
      return DONE;
    },
    async 'set-model'({ family }) {
      await ports.setModel(text(family));
      return DONE;
    },
  };
}

function callVerbs(
  ports: PillVerbPorts,
): Some<'calls-stop' | 'calls-pair' | 'calls-lists' | 'calls-open' | 'calls-dub'> {
  const { calls, saveSettings } = ports;
  return {
    async 'calls-stop'() {
      await calls.stop();
      return DONE;
    },
    'calls-pair'({ side, code }) {
      const language = text(code).slice(0, 12);
      // Every side but "to" sets the source. With an empty code the source falls back to "auto",
      // while the target is stored empty.
      saveSettings(side === 'to' ? { callsTo: language } : { callsFrom: language || 'auto' });
      // Read after saving, so that the answer can already show the new pair.
      return { ok: true, calls: calls.callsHudInfo() };
    },
    'calls-lists': () => ({ ok: true, ...calls.callsLangLists() }),
    'calls-open'() {
      ports.mainWindow.openTab('calls');
      return DONE;
    },
    'calls-dub'({ on }) {
      // A boolean is taken as it is. Without one the request is a switch and flips the stored
      // setting.
      saveSettings({ callsDub: typeof on === 'boolean' ? on : !ports.settings().callsDub });
      return { ok: true, calls: calls.callsHudInfo() };
    },
  };
}

/**
 * The verbs are picked by their prefix, so a new one that begins with "agent-" has to be answered
 * here before the code compiles.
 */
function agentVerbs({ agents, settings, looksLocked }: PillVerbPorts): Some<Extract<VerbName, `agent-${string}`>> {
  // Makes the handler for one action of the agents. The payload is passed on whole, with none of
  // its fields read here.
  const act = (verb: string) => (payload: object) => agents.act(verb, payload);
  return {
    'agent-approve': act('approve'),
    'agent-deny': act('deny'),
    'agent-undo': act('undo'),
    'agent-retry': act('retry'),
    // Behind a locked screen its time runs out unread, and then begins anew.
    'agent-dismiss': async () => ((await looksLocked()) ? { ok: false } : agents.act('dismiss', {})),
    'agent-mute': act('mute'),
    'agent-stop-speaking': act('stop-speaking'),
    'agent-insert': act('insert'),
    'agent-copy': act('copy'),
    'agent-card': () => ({ ok: true, card: agents.card(), muted: settings().agentMuted === true }),
  };
}
