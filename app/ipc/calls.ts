import type { CallReplies, CallSession } from '../calls';
import { quietly } from '../core/background';
import { pause } from '../core/pause';
import type { LocalModels } from '../models';
import { text } from './clean';
import type { MainRequests } from './registry';

export interface CallsPorts {
  calls: CallSession & Pick<CallReplies, 'replyRec'>;
  models: LocalModels;
  isLinux: boolean;
  recording: { beginRecording(): void; endRecording(): void };
  /** Loads the model that dictations are heard with, if it is there. */
  warmLocal(): void;
}

const CHOSEN_MS = 1000;

type CallsChannels = Extract<keyof MainRequests, `local-ear-${string}` | `calls-${string}`>;

/** Long work is only begun here; how it goes is told by the status records. */
export function callsHandlers(ports: CallsPorts): Pick<MainRequests, CallsChannels> {
  const { calls, models } = ports;
  const ear = () => models.ear();
  const tierOf = (tier: unknown) => text(tier) || 'fast';
  const languageOf = (language: unknown) => text(language) || calls.callsTarget();

  return {
    'local-ear-status': ({ withCard }) => {
      if (withCard === true) ear().findCard();
      return ear().status();
    },
    'local-ear-download': ({ tier }) => {
      quietly(async () => {
        await ear().download(tierOf(tier));
        // The window chooses it now.
        await pause(CHOSEN_MS);
        ports.warmLocal();
      });
      return ear().status();
    },
    'local-ear-cancel': ({ tier }) => {
      ear().cancel(tierOf(tier));
      return ear().status();
    },
    'local-ear-remove': ({ tier }) => ear().remove(tierOf(tier)),

    'calls-status': calls.callsStatus,
    'calls-start': calls.callsStart,
    'calls-stop': calls.callsStop,
    'calls-tier': ({ tier }) => calls.callsSetTier(text(tier)),
    /** What the first words of a call would otherwise wait for. With the service, this computer hears drafts alone. */
    'calls-warm': () => {
      const isHere = calls.callsStatus().cloud?.signedIn !== true;
      const tier = ports.isLinux ? calls.callsTier() : null;
      if (tier && (isHere || tier === 'fast')) ear().warm(tier, { lane: 'calls' });
      if (ports.isLinux && isHere && calls.callsTarget()) quietly(() => models.translator().warm());
      return calls.callsStatus();
    },
    'calls-translator-download': () => {
      quietly(() => ear().download('translate'));
      return calls.callsStatus();
    },
    'calls-translator-cancel': () => {
      ear().cancel('translate');
      return calls.callsStatus();
    },
    'calls-translator-check': async () => {
      await models
        .translator()
        .hasGpu()
        .catch(() => false);
      return calls.callsStatus();
    },
    'calls-voice-download': ({ lang }) => {
      quietly(() => models.voice().download(languageOf(lang)));
      return calls.callsStatus();
    },
    'calls-voice-cancel': ({ lang }) => {
      models.voice().cancel(languageOf(lang));
      return calls.callsStatus();
    },

    'calls-history-list': () => ({ ok: true, calls: calls.callsLog().list(), now: calls.callsLogId() }),
    'calls-history-read': ({ id }) => {
      const call = calls.callsLog().read(text(id));
      return call ? { ok: true, call } : { ok: false };
    },
    'calls-history-remove': ({ id }) => ({ ok: calls.callsLog().remove(text(id)) }),
    'calls-summary': ({ id }) => calls.callsSummary(text(id)),
    'calls-ask': ({ id, question }) => calls.callsAsk(text(id), text(question)),

    ...(process.env.MURVO_CALLS_MIC_REAL && {
      'calls-reply-test': ({ down }) => {
        if (down === true) ports.recording.beginRecording();
        else ports.recording.endRecording();
        return { ok: true, replying: calls.replyRec() };
      },
    }),
  };
}
