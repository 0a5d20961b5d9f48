import type { DownloadProgress, EarStatus, ModelTier, TranslatorStatus } from '../shared/models';

export interface Recognition {
  /** One that is unknown means the fast one. */
  tier: string;
  /** Empty or "auto" leaves it to the model. */
  language: string;
  /** Words to expect. */
  prompt: string;
  /** Calls have a lane of their own, beside the dictations. */
  lane?: 'calls';
}

export interface HeardSpeech {
  /** Empty when there were no words. */
  text: string;
  /** For the hearing itself, without the loading of the model. */
  ms: number;
  seconds: number;
  tier: ModelTier;
  lane?: 'calls';
  /** The one that was heard, where the model tells. */
  lang?: string;
}

/** The models themselves. A failed download is told by the status. */
export interface Ear {
  /** Hears 16 kHz samples. Fails without its model, and with it. */
  recognize(samples: Float32Array, options: Recognition): Promise<HeardSpeech>;
  status(): EarStatus;
  download(tier: string): Promise<unknown>;
  cancel(tier: string): void;
  remove(tier: string): Promise<EarStatus>;
  /** Loads it ahead of its use. */
  warm(tier: string, options?: { lane: 'calls' }): void;
  /** Learns the graphics card's name for the status. Once: the question can wake a sleeping card. */
  findCard(): void;
}

export interface Translation {
  text: string;
  /** It was said in that language already. */
  same?: true;
  src: string;
  tgt: string;
  /** From the start of its work, with the model's loading. */
  ms: number;
}

/** Translates the lines of calls, one after the other. */
export interface Translator {
  /**
   * `from`: empty or "auto" when it has to be guessed. `draft`: more of the line may come. Null when there is nothing to
   * translate, or a newer draft. Fails when this computer cannot.
   */
  translate(text: string, from: string, to: string, options?: { draft?: boolean }): Promise<Translation | null>;
  status(): TranslatorStatus;
  hasGpu(): Promise<boolean>;
  /** Loads it ahead of its use. */
  warm(): Promise<unknown>;
  /** Nothing is being translated, and nothing waits. */
  idle(): boolean;
}

export interface VoiceStatus {
  id: string;
  installed: boolean;
  /** Of its archive. */
  bytes: number;
  downloading: DownloadProgress | null;
  /** Why the last download failed. */
  error: string | null;
}

export interface VoicesStatus {
  /** By language. */
  voices: Record<string, VoiceStatus>;
  /** Whether espeak-ng is there; null while nobody has asked. */
  espeak: boolean | null;
}

export interface SpeechOptions {
  /** Above 1 it is said faster. */
  speed?: number;
  /** Gets each clause as soon as it is made. */
  onChunk?(samples: Float32Array, rate: number): void;
}

export interface SpokenText {
  samples: Float32Array;
  sampleRate: number;
  /** For the speaking itself, without the loading of the voice. */
  ms: number;
}

/** A voice for each of many languages. A language is any code of it: "pt-BR" is spoken as "pt". */
export interface Voice {
  status(): VoicesStatus;
  /** Its name in the status; empty without a voice for it. */
  langOf(language: string): string;
  has(language: string): boolean;
  installed(language: string): boolean;
  /** Over when it has ended, well or not: the status tells. */
  download(language: string): Promise<unknown>;
  cancel(language: string): void;
  /** Hears of downloads. */
  onChange(listener: (status: VoicesStatus) => void): () => void;
  /** Fails without the voice, and with it. */
  synth(text: string, language: string, options?: SpeechOptions): Promise<SpokenText>;
  /** Loads it ahead of its use, if it is installed. */
  warm(language: string): void;
  /** Whether this computer can make the sounds of the language. */
  espeakOk(language: string): boolean;
}

/** Each is made on its first use. */
export interface LocalModels {
  ear(): Ear;
  translator(): Translator;
  voice(): Voice;
  /** Bytes of the graphics card's memory, as last heard; null while nobody can tell. */
  freeVram(): number | null;
}

export const noTranslator: TranslatorStatus = {
  installed: false,
  downloading: null,
  error: null,
  bytes: 0,
  gpu: null,
  gpuName: '',
  loaded: false,
  busy: null,
  lastMs: 0,
};
