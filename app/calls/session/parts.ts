import type { CallsStatus, CallVoiceStatus } from '../../shared/calls';
import type { CallReplies, CallSession } from '..';
import type { Lengths, Piece } from '../hearing/cutter';
import type { Heard, PieceLine } from '../hearing/sentences';
import type { Synth } from '../sound/pacing';
import type { CallRun } from './run';

/** What stands beside the hearing of a call. */
export interface CallParts {
  cloud: CloudWay;
  assistant: Assistant;
  dubbing: VoicedTranslation;
  replies: Replies;
  ownVoice: OwnVoice;
}

/** The service hears and translates calls, and voices them. */
export interface CloudWay {
  cloudWanted(): boolean;
  cloudActive(): boolean;
  /** Null while the service is not to hear calls. */
  status(): CallsStatus['cloud'];
  /** Asks how things stand with it. */
  refresh(): void;
  /** Opens the connections that a call's first piece would wait for. */
  warm(): void;
  client(): CloudClient;
  begin(run: () => CallRun): CloudCall;
}

/** As one call goes through it. */
export interface CloudCall {
  /** Other lengths for the pieces. */
  callsShape(): Partial<Lengths> | null;
  /** The one that the service has named last; empty: none yet. */
  lastLang(): string;
  /** Only the service can hear it, also when nobody is signed in for the moment. */
  isAlone(): boolean;
  /** Why it does not: "unheard" while it can't be reached, or its own words; empty: it does. */
  trouble(): string;
  /** A finished piece, put together with the sentence that it belongs to. Fails when the service did not hear it. */
  piece(piece: Piece): Promise<PieceLine<unknown>>;
  /** Sound of the call that has a line already, in a language that is known now. */
  hear(samples: Float32Array, options: { from: string; to: string; context: string[] }): Promise<Heard<unknown>>;
  /** The lines so far were heard in a wrong language. */
  forget(): void;
  /** The call is over: a sentence that waits for its end is not read aloud any more. */
  drop(): void;
}

/** Its single requests. `context`: the call's last lines. */
export interface CloudClient {
  piece(samples: Float32Array, from: string, to: string, context: string[], said?: SaidHow): Promise<CloudPiece>;
  pieceVoiced(
    samples: Float32Array,
    from: string,
    to: string,
    context: string[],
    said: SaidHow | undefined,
    options: {
      speed?: number;
      /** The words, before any sound. */
      onPiece?(piece: Pick<CloudPiece, 'text' | 'lang' | 'translation'> & { voiced: boolean }): void;
      onChunk?: NonNullable<Parameters<Synth>[2]['onChunk']>;
    },
  ): Promise<CloudPiece & { voiced: boolean; firstMs: number; why: string }>;
  voice(...line: Parameters<Synth>): Promise<Awaited<ReturnType<Synth>> & { ms: number; speed: number }>;
}

/** For the person's own words, which are said into the call. */
export interface SaidHow {
  tone: string;
  audience: string;
}

export interface CloudPiece {
  text: string;
  lang: string;
  translation: string;
  ms: number;
  serverMs: number;
}

/** Sums a call up, answers questions about it, and finds what matters in it. */
export interface Assistant extends Pick<CallSession, 'callsSummary' | 'callsAsk'> {
  begin(run: () => CallRun): CallLook;
}

/** As it follows one call. */
export interface CallLook {
  /** The call is over: one last look, and in time a summary. The record is still open. */
  end(): void;
}

/** The translation, read aloud over the call's own sound. */
export interface VoicedTranslation {
  /** A new call may try anew what has failed in the last one. */
  begin(): void;
  /** Brings the sound's way in line with what is wanted now. */
  applyDub(): void;
  /** `srcS`: seconds that the words took; `endS`: when in the call they ended. */
  dubSay(text: string, lang: string, srcS: number, endS: number): void;
  voiceStatusFor(lang: string): CallVoiceStatus;
  /** The sound takes its way through Murvo. */
  dubOn(): boolean;
  /** How loud the call is heard from there, next to how it was played: 0 when the person has muted it. */
  callLoudness(): number;
  duckChanged(): void;
  tidy(): unknown;
  /** What an earlier run has left. */
  cleanup(): unknown;
  /** At the quit: the process ends right behind it. */
  endNow(): void;
}

/** What the person says to the others, in their language. */
export interface Replies extends CallReplies {
  begin(): void;
  /** Over when the microphone is there, or has gone. Never fails. */
  applyReply(): Promise<void>;
  /** The call hears the person through Murvo's microphone. */
  replyOn(): boolean;
  /** The other side's language; empty: not known yet. */
  replyTheirs(): string;
  replyLanguageChanged(): void;
  tidy(): unknown;
  cleanup(): unknown;
  endNow(): void;
}

/** The person's own words in the call, for its record. */
export interface OwnVoice {
  mineWatch(on: boolean): void;
  mineCheck(): void;
  mineOn(): boolean;
  /** What hears them; empty: nothing can. */
  mineEar(): string;
  endNow(): void;
}
