import { noTranslator } from '../models';
import type { CallsStatus } from '../shared/calls';
import type { Calls } from '.';

const status: CallsStatus = {
  on: false,
  recorder: '',
  error: '',
  seconds: 0,
  waiting: 0,
  tier: null,
  heardBy: '',
  heardLang: '',
  supported: false,
  from: 'auto',
  to: '',
  translator: noTranslator,
  dub: false,
  dubOn: false,
  voice: { has: false, lang: '' },
  cloud: null,
  reply: false,
  replyOn: false,
  replyLang: '',
  replyVoice: null,
  mine: false,
  mineOn: false,
  mineEar: '',
};

/** No call is heard, and none was. */
export const callsOff: Calls = {
  callsStatus: () => status,
  callsStart: () => ({ ...status, error: 'not-supported' }),
  callsStop: () => status,
  callsSetTier: () => status,
  callsTier: () => null,
  callsTarget: () => '',
  callsLog: () => ({ list: () => [], read: () => null, remove: () => true, removeOwn() {} }),
  callsLogId: () => null,
  callsSummary: async () => ({ ok: false, error: 'gone' }),
  callsAsk: async () => ({ ok: false, error: 'failed' }),

  callsReplyOn: () => false,
  replyRec: () => false,
  replyBegin() {},
  replyEnd: async () => {},
  replyCancel() {},

  callsOnScreen: () => false,
  callsHudInfo: () => ({
    from: 'auto',
    to: '',
    translating: false,
    translatorMissing: false,
    noGpu: false,
    dub: false,
    dubReady: false,
    dubOn: false,
    error: '',
  }),
  callsLangLists: () => ({ from: [], to: [], now: { from: 'auto', to: '' } }),
  stop() {},

  duckChanged() {},
  replyLanguageChanged() {},
  cloudTurnedOn() {},
  hideSubtitles() {},
  settingsChanged() {},

  accountChanged() {},
  signOut() {},
  endAll() {},
  hasSoundLeft: () => false,
  clearLeftovers() {},
};
