import type { EarStatus, ModelStatus, ModelTier, TranslatorStatus } from '../shared/models';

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
}

export interface Translator {
  status(): TranslatorStatus;
  hasGpu(): Promise<boolean>;
  warm(): Promise<unknown>;
}

export interface Voice {
  download(language: string): Promise<unknown>;
  cancel(language: string): void;
}

/** Each is made on its first use. */
export interface LocalModels {
  ear(): Ear;
  translator(): Translator;
  voice(): Voice;
}

const notThere = (id: ModelTier): ModelStatus => ({ id, bytes: 0, installed: false, downloading: null, error: null });

const noEar: EarStatus = {
  ...notThere('fast'),
  loaded: false,
  loadedTier: null,
  models: {
    fast: notThere('fast'),
    exact: notThere('exact'),
    max: notThere('max'),
    translate: notThere('translate'),
  },
};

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

/** Nothing is installed, and nothing can be. */
export const modelsOff: LocalModels = {
  ear: () => ({
    recognize: async () => {
      throw new Error('the model is not on this computer');
    },
    status: () => noEar,
    download: async () => {},
    cancel() {},
    remove: async () => noEar,
    warm() {},
  }),
  translator: () => ({ status: () => noTranslator, hasGpu: async () => false, warm: async () => {} }),
  voice: () => ({ download: async () => {}, cancel() {} }),
};
