import type { MurvoBridge } from '../../../shared/channels';
import type { PublicSettings } from '../../../shared/settings';
import { ask } from '../../kit/ask';
import type { AudioGraph } from './audio-graph';

export interface SamplesPorts {
  api: Pick<MurvoBridge, 'localStart' | 'localChunk' | 'localCancel'>;
  graph: Pick<AudioGraph, 'context' | 'source' | 'isAwake' | 'wake'>;
  settings(): Partial<PublicSettings>;
  spokenLanguage(): string;
  newNode(context: AudioContext): AudioWorkletNode;
}

/** One take's samples on their way to this computer's own recognizer. */
export interface SampleFeed {
  /** Frames so far; 0 also when the take could not be opened. */
  count(): number;
  /** Hands over the last samples. */
  end(): Promise<void>;
  /** The take was thrown away. */
  drop(): void;
}

export type Samples = ReturnType<typeof createSamples>;

/** Nobody has begun to speak that soon after the key. */
const LATE_MS = 150;
const FLUSH_WAIT_MS = 120;
const TIERS = ['fast', 'exact', 'max'];

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

/** Whether a model writes what is spoken. `languages`: those that it knows; no list means all. */
export function knowsLanguage(languages: unknown, spoken: string): boolean {
  const language = spoken.toLowerCase().split('-')[0] ?? '';
  return !Array.isArray(languages) || ['', 'auto', ...languages].includes(language);
}

export function newPcmNode(context: AudioContext): AudioWorkletNode {
  return new AudioWorkletNode(context, 'murvo-pcm', {
    numberOfInputs: 1,
    numberOfOutputs: 0,
    // A microphone may speak on one of two channels only: they are mixed.
    channelCount: 1,
    channelCountMode: 'explicit',
  });
}

export function createSamples(ports: SamplesPorts) {
  const { api, graph } = ports;
  let pcmModule: { context: AudioContext; ready: Promise<void>; loaded: boolean } | null = null;
  let localEarState: unknown = null;

  /** Loads the processor once for each context; none without a context. */
  function pcmWorklet(): Promise<void> | null {
    const context = graph.context();
    if (!context?.audioWorklet) return null;
    if (pcmModule?.context !== context) {
      const mine = { context, ready: context.audioWorklet.addModule('pcm.worklet.js'), loaded: false };
      mine.ready.then(
        () => {
          mine.loaded = true;
        },
        (failure) => console.warn('pcm worklet unavailable:', String(failure)),
      );
      pcmModule = mine;
    }
    return pcmModule.ready;
  }

  const isReady = () => graph.isAwake() && pcmModule?.loaded === true && pcmModule.context === graph.context();

  async function soonReady(): Promise<void> {
    let limit: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<void>((resolve) => {
      limit = setTimeout(resolve, LATE_MS);
    });
    await Promise.race([Promise.all([graph.wake(), pcmWorklet()]), late]).finally(() => clearTimeout(limit));
    if (!isReady()) throw new Error('the audio graph still sleeps');
  }

  /** Frames are kept until the main process has opened the take, then go out in order. */
  function openFeed(serial: number, node: AudioWorkletNode, source: AudioNode): SampleFeed {
    let count = 0;
    let ended = false;
    let held: Float32Array[] | null = [];
    let flushed = () => {};

    function letGo() {
      ended = true;
      held = [];
      node.port.onmessage = null;
      // Without this the processor would run on for as long as the page lives.
      node.port.postMessage('end');
      try {
        source.disconnect(node);
      } catch {
        // The source went first.
      }
    }

    node.port.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (data === 'flushed') return flushed();
      if (ended || !(data instanceof Float32Array)) return;
      count++;
      if (held) held.push(data);
      else api.localChunk(serial, data);
    };
    source.connect(node);

    const opened = ask(() => api.localStart(serial, { sourceLanguage: ports.spokenLanguage() })).then((answer) => {
      if (ended) return answer?.ok === true;
      if (!answer?.ok) {
        console.warn("the own ear's take could not be opened:", answer?.message ?? 'the take was not opened');
        letGo();
        count = 0;
        return false;
      }
      for (const frame of held ?? []) api.localChunk(serial, frame);
      held = null;
      return true;
    });

    return {
      count: () => count,
      async end() {
        await opened;
        if (ended) return;
        await new Promise<void>((resolve) => {
          flushed = resolve;
          setTimeout(resolve, FLUSH_WAIT_MS);
          node.port.postMessage('flush');
        });
        if (!ended) letGo();
      },
      drop() {
        if (!ended) letGo();
        opened.then((wasOpened) => {
          if (wasOpened) ask(() => api.localCancel(serial));
        });
      },
    };
  }

  return {
    pcmWorklet,
    setLocalEar(status: unknown) {
      localEarState = status;
    },

    /** The recorder runs already. Samples that begin later than it would lack the first word: then there are none. */
    async startLocalPcm(serial: number): Promise<SampleFeed | null> {
      try {
        if (!isReady()) await soonReady();
        const [context, source] = [graph.context(), graph.source()];
        return context && source ? openFeed(serial, ports.newNode(context), source) : null;
      } catch (failure) {
        console.warn("the microphone's samples could not be taken live:", String(failure));
        return null;
      }
    },

    /** Whether a take is heard on this computer: wanted, its model is here, and the model writes the spoken language. */
    hearsLocally(): boolean {
      const { listenOn, listenTier = '' } = ports.settings();
      if (listenOn !== 'local' || !isRecord(localEarState)) return false;
      const tier = TIERS.includes(listenTier) ? listenTier : 'fast';
      const models = isRecord(localEarState.models) ? localEarState.models : null;
      const model = models ? models[tier] : tier === 'fast' ? localEarState : null;
      return isRecord(model) && model.installed === true && knowsLanguage(model.languages, ports.spokenLanguage());
    },
  };
}

/** A finished recording as 16 kHz samples, for when they could not be taken live. */
export async function pcm16k(recording: ArrayBuffer): Promise<Float32Array> {
  // Not one that plays: it would wake the loudspeakers.
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(recording.slice(0));
  const offline = new OfflineAudioContext(1, Math.max(1, Math.ceil(sound.duration * 16_000)), 16_000);
  const player = offline.createBufferSource();
  player.buffer = sound;
  player.connect(offline.destination);
  player.start();
  return (await offline.startRendering()).getChannelData(0);
}
