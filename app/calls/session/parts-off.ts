import type { CallParts } from './parts';

/** Until each is there. */
export const partsOff: CallParts = {
  cloud: {
    cloudWanted: () => false,
    cloudActive: () => false,
    status: () => null,
    refresh() {},
    warm() {},
    client() {
      throw new Error('the service does not hear calls');
    },
    begin: () => ({
      callsShape: () => null,
      lastLang: () => '',
      piece: async () => {
        throw new Error('the service does not hear calls');
      },
      hear: async () => {
        throw new Error('the service does not hear calls');
      },
      forget() {},
      drop() {},
    }),
  },
  assistant: {
    callsSummary: async () => ({ ok: false, error: 'failed' }),
    callsAsk: async () => ({ ok: false, error: 'failed' }),
    begin: () => ({ end() {} }),
  },
  dubbing: {
    begin() {},
    applyDub() {},
    dubSay() {},
    voiceStatusFor: (lang) => ({ has: false, lang }),
    dubOn: () => false,
    duckChanged() {},
    tidy() {},
    cleanup() {},
    endNow() {},
  },
  replies: {
    callsReplyOn: () => false,
    replyRec: () => false,
    replyBegin() {},
    replyEnd() {},
    replyCancel() {},
    begin() {},
    applyReply: async () => {},
    replyOn: () => false,
    replyTheirs: () => '',
    replyLanguageChanged() {},
    tidy() {},
    cleanup() {},
    endNow() {},
  },
  ownVoice: {
    mineWatch() {},
    mineCheck() {},
    mineOn: () => false,
    mineEar: () => '',
    endNow() {},
  },
};
