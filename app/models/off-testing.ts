import type { EarStatus, ModelStatus, ModelTier } from '../shared/models';
import { type LocalModels, noTranslator, type VoicesStatus } from '.';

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

const noVoices: VoicesStatus = { voices: {}, espeak: null };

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
    findCard() {},
  }),
  translator: () => ({
    translate: async () => null,
    status: () => noTranslator,
    hasGpu: async () => false,
    warm: async () => {},
    idle: () => true,
  }),
  voice: () => ({
    status: () => noVoices,
    langOf: () => '',
    has: () => false,
    installed: () => false,
    download: async () => noVoices,
    cancel() {},
    onChange: () => () => {},
    synth: async (_, language) => {
      throw new Error(`no voice for ${language}`);
    },
    warm() {},
    espeakOk: () => false,
  }),
  freeVram: () => null,
};
