import type { PutText } from '../../kit/caret';
import type { HomeState, Standing, VoiceTarget } from '../home';
import type { SampleFeed } from './samples';
import type { WaveMode } from './waves';

/** One recording, from its first sound to its answer. */
export interface Take {
  /** Names it to the main process: the live take, the local take and the dictation. */
  readonly serial: number;
  readonly recorder: MediaRecorder;
  /** On the page's clock. */
  readonly startedAt: number;
  readonly pieces: Blob[];
  /** Its sound is streamed to the service while it is said. */
  readonly live: boolean;
  readonly voice: VoiceTarget | null;
  /** The window had the focus: the text stays here. */
  readonly startedInWindow: boolean;
  /** Into the window's own field that had the caret. */
  readonly putText: PutText | null;
  /** Fulfilled when the recorder has given its last piece: at the stop, or when the microphone is gone. */
  readonly ended: Promise<void>;
  hasEnded: boolean;
  feed: SampleFeed | null;
  /** Its hand-over has begun, and happens once. */
  handedOver: boolean;
}

export interface StagePorts {
  setMicState(state: WaveMode): void;
  setHomeState(next: HomeState): void;
}

export type Stage = ReturnType<typeof createStage>;

/**
 * Takes overlap: the next one may run while the last is still being written. What the window shows belongs to the newest
 * take that has not come to nothing.
 */
export function createStage(ports: StagePorts) {
  let open: Take[] = [];
  let shownSerial = 0;

  const isStale = (take: Take) => take.serial < shownSerial || open.some(({ serial }) => serial > take.serial);

  function rest() {
    const older = open.at(-1);
    ports.setMicState(older ? 'working' : 'idle');
    ports.setHomeState(older && !older.voice ? 'processing' : 'idle');
  }

  return {
    /** A take runs or is being written. */
    isBusy: () => open.length > 0,
    begins(take: Take) {
      open.push(take);
      ports.setMicState('recording');
      ports.setHomeState('listening');
    },
    isWritten(take: Take) {
      if (isStale(take)) return;
      ports.setMicState('working');
      // A voice panel stays on view while its text is written.
      ports.setHomeState(take.voice ? 'idle' : 'processing');
    },
    comesToNothing(take: Take) {
      const stale = isStale(take);
      open = open.filter((other) => other !== take);
      if (!stale) rest();
    },
    isAnswered(take: Take): Standing {
      const standing = take.serial < shownSerial ? 'outdated' : isStale(take) ? 'covered' : 'current';
      open = open.filter((other) => other !== take);
      if (standing === 'current') ports.setMicState('idle');
      return standing;
    },
    /** Its text is the newest: nothing older may take its place. */
    keeps(take: Take) {
      shownSerial = take.serial;
    },
    rest,
  };
}
