import { soundAddress } from '../../shared/sound-address';

/** A text read aloud, as a file of this computer. */
export interface Clip {
  file: string;
  /** 0 when it can't be told. */
  seconds: number;
}

export function measure(file: string): Promise<Clip> {
  const sound = new Audio(soundAddress(file));
  return new Promise((resolve) => {
    sound.onloadedmetadata = () => resolve({ file, seconds: Number.isFinite(sound.duration) ? sound.duration : 0 });
    sound.onerror = () => resolve({ file, seconds: 0 });
  });
}

export interface PlayerPorts {
  /** It has begun to play, or ended. */
  changed(): void;
  failed(): void;
}

/** Plays one clip at a time. */
export function createPlayer({ changed, failed }: PlayerPorts) {
  let playing: HTMLAudioElement | null = null;

  function stop() {
    const stopped = playing;
    if (!stopped) return;
    playing = null;
    stopped.pause();
    changed();
  }

  function play(file: string) {
    const mine = new Audio(soundAddress(file));
    playing = mine;
    mine.onended = stop;
    mine.play().catch(() => {
      // A stop refuses the start that it interrupts, too.
      if (playing !== mine) return;
      stop();
      failed();
    });
    changed();
  }

  return {
    isPlaying: () => playing !== null,
    stop,
    toggle: (file: string) => (playing ? stop() : play(file)),
  };
}
