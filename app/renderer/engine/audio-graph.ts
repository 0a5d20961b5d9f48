export interface AudioGraphPorts {
  newContext(): AudioContext;
  /** A fresh context: the samples' worklet can load before the first take needs it. */
  opened(): void;
}

export type AudioGraph = ReturnType<typeof createAudioGraph>;

const RESUME_LIMIT_MS = 1500;
/** Speech lies low in the spectrum. */
const SPEECH_SHARE = 0.55;

/** What bar `index` of `count` shows of a spectrum, 0 to 1. */
export function barLevel(spectrum: Uint8Array, index: number, count: number): number {
  const bin = Math.floor((index / count) * spectrum.length * SPEECH_SHARE);
  return Math.min(1, (spectrum[bin] ?? 0) / 190);
}

/**
 * The page's one audio graph: everything that looks at the microphone's sound hangs off it. It runs on the clock of the
 * loudspeakers, which can take seconds to wake, so a recording never waits for it.
 */
export function createAudioGraph(ports: AudioGraphPorts) {
  let audioCtx: AudioContext | null = null;
  let stream: MediaStream | null = null;
  let micSource: MediaStreamAudioSourceNode | null = null;
  let micAnalyser: AnalyserNode | null = null;
  let waking: Promise<void> | null = null;
  let spectrum = new Uint8Array();
  let wave = new Uint8Array();

  /** A new context says that it runs before it does. */
  const isAwake = () => audioCtx?.state === 'running' && audioCtx.currentTime > 0;

  function letGo(): void {
    micSource?.disconnect();
    micSource = null;
    micAnalyser = null;
  }

  function build(heard: MediaStream): void {
    letGo();
    try {
      audioCtx ??= ports.newContext();
      micSource = audioCtx.createMediaStreamSource(heard);
      const analyser = audioCtx.createAnalyser();
      analyser.fftSize = 256;
      analyser.smoothingTimeConstant = 0.72;
      micSource.connect(analyser);
      micAnalyser = analyser;
      spectrum = new Uint8Array(analyser.frequencyBinCount);
      wave = new Uint8Array(analyser.fftSize);
      ports.opened();
    } catch (failure) {
      console.warn('analyser unavailable:', String(failure));
    }
  }

  /** A context can hang after the computer slept; then a new one takes its place. */
  async function resume(context: AudioContext): Promise<void> {
    let limit: ReturnType<typeof setTimeout> | undefined;
    try {
      await Promise.race([
        context.resume(),
        new Promise((_, reject) => {
          limit = setTimeout(() => reject(new Error('resume timed out')), RESUME_LIMIT_MS);
        }),
      ]);
      // The microphone may have been let go meanwhile.
      if (!stream) context.suspend().catch(() => {});
    } catch (failure) {
      console.warn('audio context would not resume; rebuilding:', String(failure));
      context.close().catch(() => {});
      audioCtx = null;
      if (stream) build(stream);
    } finally {
      clearTimeout(limit);
      waking = null;
    }
  }

  function wake(): Promise<void> {
    if (audioCtx?.state === 'suspended') waking ??= resume(audioCtx);
    return waking ?? Promise.resolve();
  }

  /** The raw level: silence 0, a spoken word in a quiet room about 0.05 to 0.15. */
  function micRms(): number {
    if (!micAnalyser) return 0;
    micAnalyser.getByteTimeDomainData(wave);
    let sum = 0;
    for (const byte of wave) sum += ((byte - 128) / 128) ** 2;
    return Math.sqrt(sum / wave.length);
  }

  return {
    /** The first context of a page takes a quarter of a second to make: not at the first word, please. */
    warmUp() {
      if (audioCtx) return;
      try {
        audioCtx = ports.newContext();
        audioCtx.suspend().catch(() => {});
        ports.opened();
      } catch {
        // The first take tries again and tells.
      }
    },
    /** Looks at this stream from now on. A take goes on without levels when this fails. */
    attachAnalyser(heard: MediaStream): void {
      if (stream !== heard || !micAnalyser) build(heard);
      stream = heard;
      void wake();
    },
    /** The stream is gone; the context sleeps until the next one. */
    detach(): void {
      stream = null;
      letGo();
      if (audioCtx?.state === 'running') audioCtx.suspend().catch(() => {});
    },
    isAwake,
    wake,
    micRms,
    /** The level as it is shown, 0 to 1. */
    lstLevel: () => Math.min(1, (3.4 * micRms()) ** 0.72),
    /** The same buffer at every call; none without a microphone. A graph that still sleeps would tell of silence. */
    spectrum(): Uint8Array | null {
      if (!micAnalyser || !isAwake()) return null;
      micAnalyser.getByteFrequencyData(spectrum);
      return spectrum;
    },
    context: () => audioCtx,
    source: () => micSource,
  };
}
