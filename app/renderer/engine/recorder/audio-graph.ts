export interface AudioGraphPorts {
  newContext(): AudioContext;
  /** A fresh context: the samples' worklet can load before the first take needs it. */
  opened(): void;
}

export type AudioGraph = ReturnType<typeof createAudioGraph>;

const RESUME_LIMIT_MS = 1500;

/**
 * The page's one audio graph, for this computer's own ear. It runs on the clock of the loudspeakers, which can take
 * seconds to wake, so a recording never waits for it.
 */
export function createAudioGraph(ports: AudioGraphPorts) {
  let audioCtx: AudioContext | null = null;
  let stream: MediaStream | null = null;
  let micSource: MediaStreamAudioSourceNode | null = null;
  let waking: Promise<void> | null = null;

  /** A new context says that it runs before it does. */
  const isAwake = () => audioCtx?.state === 'running' && audioCtx.currentTime > 0;

  function letGo(): void {
    micSource?.disconnect();
    micSource = null;
  }

  function build(heard: MediaStream): void {
    letGo();
    try {
      audioCtx ??= ports.newContext();
      micSource = audioCtx.createMediaStreamSource(heard);
      ports.opened();
    } catch (failure) {
      console.warn('no audio graph:', String(failure));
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
    /** Hears this stream from now on. */
    attach(heard: MediaStream): void {
      if (stream !== heard || !micSource) build(heard);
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
    context: () => audioCtx,
    source: () => micSource,
  };
}
