/** This engine has it in windows too; the compiler's list of what a page may use does not. */
declare class MediaStreamTrackProcessor {
  constructor(options: { track: MediaStreamTrack; maxBufferSize: number });
  readonly readable: ReadableStream<AudioData>;
}

export interface Sound {
  /** The last hundredth of a second; null before there is any, and when the microphone is gone. */
  latest(): Float32Array | null;
  close(): void;
}

/** A microphone may speak on one of two channels only. */
function mixed(data: AudioData): Float32Array {
  const sum = new Float32Array(data.numberOfFrames);
  const channel = new Float32Array(data.numberOfFrames);
  for (let planeIndex = 0; planeIndex < data.numberOfChannels; planeIndex++) {
    data.copyTo(channel, { planeIndex, format: 'f32-planar' });
    for (const [at, sample] of channel.entries()) sum[at] = (sum[at] ?? 0) + sample / data.numberOfChannels;
  }
  return sum;
}

/**
 * What a microphone hears at this moment. An audio graph would tell more, but runs on the clock of the loudspeakers,
 * and those can take seconds to wake.
 */
export function listenTo(stream: MediaStream): Sound {
  const [track] = stream.getAudioTracks();
  const reader = track && new MediaStreamTrackProcessor({ track, maxBufferSize: 1 }).readable.getReader();
  let samples: Float32Array | null = null;
  let isReading = false;

  /** Only on demand, for the next time: whatever nobody asks for is dropped unread. */
  async function read(): Promise<void> {
    if (isReading || !reader) return;
    isReading = true;
    const { value } = await reader.read();
    samples = value ? mixed(value) : null;
    value?.close();
    // At its end the track stays silent for good.
    isReading = !value;
  }
  const ask = () =>
    void read().catch(() => {
      samples = null;
    });

  ask();
  return {
    latest() {
      ask();
      return samples;
    },
    close: () => void reader?.cancel().catch(() => {}),
  };
}

/** Ten seconds, for a page that is held up. */
const ROOM = 1000;
/** Sound that is so much later than it can be still waits to be read. */
const BEHIND_MS = 15;
const END_WITHIN_MS = 120;

/**
 * Hands over everything that a microphone hears, from its next hundredth of a second on. What ends it waits until all is
 * told that was heard until then.
 */
export function hearAll(
  stream: MediaStream,
  heard: (samples: Float32Array, sampleRate: number) => void,
): () => Promise<void> {
  const [track] = stream.getAudioTracks();
  if (!track) throw new Error('the microphone has no sound');
  const reader = new MediaStreamTrackProcessor({ track, maxBufferSize: ROOM }).readable.getReader();
  let isEnding = false;

  async function read(): Promise<void> {
    let told = 0;
    let least = Number.POSITIVE_INFINITY;
    for (let isBehind = true; !isEnding || isBehind; ) {
      const { value } = await reader.read();
      if (!value) return;
      heard(mixed(value), value.sampleRate);
      told += (value.numberOfFrames * 1000) / value.sampleRate;
      value.close();
      const late = performance.now() - told;
      least = Math.min(least, late);
      isBehind = late > least + BEHIND_MS;
    }
    await reader.cancel();
  }
  const over = read().catch((failure: unknown) => console.warn('the microphone broke off:', String(failure)));

  return async () => {
    isEnding = true;
    // One that has gone silent tells nothing more.
    await Promise.race([over, new Promise((resolve) => setTimeout(resolve, END_WITHIN_MS))]);
  };
}

export function loudness(samples: Float32Array): number {
  let sum = 0;
  for (const sample of samples) sum += sample * sample;
  return Math.sqrt(sum / samples.length);
}
