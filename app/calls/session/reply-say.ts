import { reasonOf } from '../../core/errors';
import type { SoundServer } from '../../platform/sound-server';
import type { PillExtras } from '../../shared/pill';
import { baseOf } from '../hearing/letters';
import type { CallsCore } from './core';
import type { Dubbing } from './dubbing';
import type { OwnLines } from './own-lines';
import type { CloudWay } from './parts';
import { createReplyVoice, type ReplyVoice } from './reply-voice';
import { createReplyWords } from './reply-words';
import type { CallRun } from './run';

export interface SayReplyPorts
  extends Pick<CallsCore, 'logger' | 'settings' | 't' | 'models' | 'send' | 'laneRecognize' | 'callsWhisperTier'> {
  sound: Pick<SoundServer, 'start'>;
  cloud: CloudWay;
  dubbing: Pick<Dubbing, 'voiceStatusFor' | 'cloudSynth'>;
  ownLines: OwnLines;
  /** What the call hears replies from. */
  device(): string;
  /** Replies whose voice is due, or heard. */
  speaking: Set<ReplyVoice>;
}

export interface Reply {
  run: CallRun;
  samples: Float32Array;
  /** The person's language, and the other side's; empty: not known yet. */
  mine: string;
  theirs: string;
  /** For the pill, while it goes on. */
  busy(): void;
  says(notice: Notice): void;
}

/** `ms`: how long it is to be read, if not as long as others. */
export type Notice = PillExtras['notice'] & { ms?: number };

export const NOTICE_MS = 3500;
const NOTICE_AFTER_MS = 350;

/** Says what the person has said to the other side, in its language. Gives what there is to tell the person. */
export function createSayReply(ports: SayReplyPorts) {
  const { logger, t, models, cloud, dubbing, speaking } = ports;
  const wordsOf = createReplyWords(ports);

  async function say(reply: Reply, voice: ReplyVoice, said: (words: string) => void, firstMs: () => number) {
    const { run, mine, theirs } = reply;
    const at = run.capture.state().seconds;
    const answer = await wordsOf({
      ...reply,
      voice,
      known(words, follows) {
        said(words);
        if (follows) speaking.add(voice);
      },
    });
    if (!answer) return { notice: t('hudReplyNothing') };
    const { text, words, heardMs, translatedMs } = answer;
    said(words);

    const inCloud = cloud.cloudActive();
    if (!voice.hasBegun()) {
      if (!inCloud && !dubbing.voiceStatusFor(theirs).installed) {
        logger.info(`calls: the reply - no voice for «${theirs}»`);
        if (run.isShown()) ports.send('calls-reply', { at, text, trans: words, lang: theirs, voiced: false });
        return { notice: t('hudReplyNoVoice') };
      }
      speaking.add(voice);
      const synth = inCloud ? dubbing.cloudSynth : models.voice().synth;
      const whole = await synth(words, theirs, { speed: 1, onChunk: voice.play });
      if (!voice.hasBegun()) voice.play(whole.samples, whole.sampleRate);
    }
    await voice.proven();

    logger.info(
      `calls: the reply - ${mine} → ${theirs}: heard in ${heardMs} ms, translated by ${translatedMs} ms,` +
        ` its voice in the call from ${firstMs()} ms after the key came up`,
    );
    const place = Math.max(at, run.capture.state().seconds);
    const { number } = ports.ownLines.keep(run.id, { at: place, end: place, text, trans: words });
    if (run.isShown()) {
      ports.send('calls-reply', { id: number, at: place, text, trans: words, lang: theirs, voiced: true });
    }
    const until = performance.now() + NOTICE_MS;
    await voice.heard();
    return { notice: `→ ${words}`, tone: 'said' as const, ms: Math.max(NOTICE_AFTER_MS, until - performance.now()) };
  }

  return async (reply: Reply): Promise<Notice> => {
    const { run, mine, theirs } = reply;
    if (!theirs) {
      logger.info("calls: the reply - the other side's language is not known yet");
      return { notice: t('hudReplyNoLang') };
    }
    if (baseOf(theirs) === mine) return { notice: t('hudReplySameLang') };

    reply.busy();
    const began = Date.now();
    let words = '';
    let firstMs = 0;
    const voice = createReplyVoice({
      sound: ports.sound,
      device: ports.device,
      isWanted: run.isOn,
      begins() {
        firstMs = Date.now() - began;
        reply.says({ notice: `→ ${words}`, tone: 'said' });
      },
    });
    const said = (next: string) => {
      words = next;
    };
    try {
      return await say(reply, voice, said, () => firstMs);
    } catch (failure) {
      logger.info(`calls: the reply failed (${reasonOf(failure)})`);
      return { notice: t('hudReplyFailed') };
    } finally {
      speaking.delete(voice);
      voice.finish();
    }
  };
}
