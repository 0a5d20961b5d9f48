import { pause } from '../../core/pause';
import { PARAKEET_LANGS } from '../../models/catalogue';
import { isRefusal } from '../../service/answers';
import type { CallsCore } from './core';
import type { CloudWay, SaidHow } from './parts';
import type { ReplyVoice } from './reply-voice';

export interface ReplyWordsPorts extends Pick<CallsCore, 'settings' | 'models' | 'laneRecognize' | 'callsWhisperTier'> {
  cloud: Pick<CloudWay, 'cloudActive' | 'client'>;
}

export interface SpokenReply {
  samples: Float32Array;
  /** The person's language, and the other side's. */
  mine: string;
  theirs: string;
  voice: Pick<ReplyVoice, 'play'>;
  /** The words to say are known, before any sound. `follows`: their voice comes with them. */
  known(words: string, follows: boolean): void;
}

export interface ReplyWords {
  text: string;
  /** What is to be said to the other side. */
  words: string;
  /** From the key-up. */
  heardMs: number;
  translatedMs: number;
}

interface HeardInCloud {
  text: string;
  translation: string;
  ms: number;
}

/** Without a model here a connection that is lost for a moment would cost a reply. A late one is worth little. */
const TRY_AGAIN_MS = 500;
const LATEST_AGAIN_MS = 5000;

/** What the person has said, and how the other side would say it. The service may voice it in the same answer. */
export function createReplyWords(ports: ReplyWordsPorts) {
  const { settings, models, cloud } = ports;

  function saidHow(): SaidHow {
    const { callsSaidTone, callsSaidTo, defaultTone, defaultAudience } = settings.current();
    return { tone: callsSaidTone || defaultTone || 'none', audience: callsSaidTo || defaultAudience || 'none' };
  }

  const canHearHere = () => models.ear().status().models.fast.installed || ports.callsWhisperTier() !== '';

  /** Null: the service did not answer. */
  async function hearInCloud(reply: SpokenReply, since: () => number): Promise<HeardInCloud | null> {
    const { samples, mine, theirs, voice, known } = reply;
    let heard: HeardInCloud | null = null;
    try {
      const answer = await cloud.client().pieceVoiced(samples, mine, theirs, [], saidHow(), {
        onPiece({ text, translation, voiced }) {
          heard = { text, translation, ms: since() };
          known(translation || text, voiced && text !== '' && translation !== '');
        },
        onChunk: voice.play,
      });
      return heard ?? { text: answer.text, translation: answer.translation, ms: since() };
    } catch (failure) {
      // What is missing is heard, translated or voiced in another way.
      if (heard || canHearHere() || isRefusal(failure) || since() > LATEST_AGAIN_MS) return heard;
      await pause(TRY_AGAIN_MS);
      return hearInCloud(reply, since);
    }
  }

  async function hearHere(samples: Float32Array, mine: string): Promise<string> {
    const whisper = ports.callsWhisperTier();
    const isBetter = whisper && (models.ear().status().loadedTier === whisper || !PARAKEET_LANGS.has(mine));
    const { text } = isBetter
      ? await models.ear().recognize(samples, { tier: whisper, language: mine, prompt: '' })
      : await ports.laneRecognize(samples);
    return text.trim();
  }

  /** Null: there were none. */
  return async (reply: SpokenReply): Promise<ReplyWords | null> => {
    const began = Date.now();
    const since = () => Date.now() - began;
    const { samples, mine, theirs } = reply;
    const inCloud = cloud.cloudActive() ? await hearInCloud(reply, since) : null;
    const isTold = inCloud !== null && (inCloud.text !== '' || !canHearHere());
    const text = isTold ? inCloud.text : await hearHere(samples, mine);
    if (!text) return null;
    const heardMs = isTold ? inCloud.ms : since();
    if (inCloud?.translation) return { text, words: inCloud.translation, heardMs, translatedMs: inCloud.ms };
    const translation = await models.translator().translate(text, mine, theirs);
    const words = (!translation?.same && translation?.text) || text;
    return { text, words, heardMs, translatedMs: since() };
  };
}
