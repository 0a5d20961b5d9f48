import { steadyNow } from '../core/steady-clock';

/** One recording on its way from the key to the text. An answer that comes late speaks for its own take only. */
export interface Take {
  /** Counts up over the run. The page knows the recording by it. */
  readonly number: number;
  /** Whose words these are; they never go out under another account. */
  readonly owner: string | null;
  phase: 'opening' | 'recording' | 'handing over' | 'processing' | 'replying' | 'over';
  /** The page has really recorded something. */
  heard: boolean;
  /** Murvo's own window had the keyboard at the key-down: the text stays there. */
  inWindow?: boolean;
  /** No microphone could be opened, and the person has been told why. */
  hasComplained?: boolean;
  /** For those who keep it: on the clock that people set. All other times are on the steady one. */
  readonly recordedAt: number;
  /** The key-down, or when there was a page to record with. */
  pressedAt: number;
  /** Its length counts from here. */
  startedAt: number;
  /** The key-up. A recording that is sent again starts here. */
  endedAt: number;
  /** What the pill says meanwhile, in place of "Writing…". */
  busy?: string;
  /** When the request that is under way gives up by itself. */
  answerDueAt?: number;
  /** The person has been told not to wait. Its text comes when it comes. */
  givenUp?: boolean;
}

const REMEMBERED = 12;

const isUnderWay = ({ phase }: Take) => phase === 'handing over' || phase === 'processing';

export type Takes = ReturnType<typeof createTakes>;

/** Takes overlap: the next is recorded while the last is still being written. The pill belongs to the newest. */
export function createTakes() {
  let count = 0;
  let open: Take | null = null;
  /** Those whose key went up, oldest first. One that was given up may still come, and is its speaker's all the same. */
  let ended: Take[] = [];

  function create(phase: Take['phase'], owner: string | null, number = ++count): Take {
    const now = steadyNow();
    const times = { recordedAt: Date.now(), pressedAt: now, startedAt: now, endedAt: now };
    return { number, owner, phase, heard: false, ...times };
  }

  function remember(take: Take): Take {
    ended = [...ended, take].slice(-REMEMBERED);
    return take;
  }

  function comesToNothing(take: Take): void {
    take.phase = 'over';
    take.heard = false;
  }

  /** Pressed and let go before the microphone was open, a take has nothing to say. */
  const ownsPill = (take: Take) => !open && !ended.some((other) => other.number > take.number && other.heard);
  const handingOver = () => ended.filter(({ phase }) => phase === 'handing over');
  const waitedFor = () => ended.findLast((take) => isUnderWay(take) && !take.givenUp && ownsPill(take));

  return {
    open: () => open,
    /** The number of the newest, whatever has become of it. */
    newest: () => count,
    begin(owner: string | null): Take {
      open = create('opening', owner);
      return open;
    },
    close() {
      open = null;
    },
    /** The page has been told to send it. */
    handOver(take: Take) {
      take.phase = 'handing over';
      take.endedAt = steadyNow();
      remember(take);
    },
    /** The one that the page names; without a name, the first that it was asked for. */
    arrived(serial: unknown, owner: string | null): Take {
      const named = typeof serial === 'number' && serial <= count ? serial : undefined;
      const isIt = ({ number, phase }: Take) =>
        named === undefined ? phase === 'handing over' : number === named && phase !== 'processing';
      const take = ended.find(isIt) ?? remember(create('processing', owner, named));
      take.phase = 'processing';
      take.heard = true;
      // The page hands over in order: nobody need wait for what it has passed over.
      for (const other of handingOver()) if (other.number < take.number) comesToNothing(other);
      return take;
    },
    /** It was said into a call: until that is done, the pill tells of nothing older. */
    replies(take: Take) {
      take.phase = 'replying';
      take.heard = true;
      remember(take);
    },
    replying: () => ended.some((take) => take.phase === 'replying' && ownsPill(take)),
    /** A recording of an earlier time goes out once more. */
    resent(owner: string | null): Take {
      const take = remember(create('processing', owner));
      take.heard = true;
      return take;
    },
    comesToNothing,
    ownsPill,
    /** The one whose text the person is waiting for. */
    waitedFor,
    stopWaiting() {
      const take = waitedFor();
      if (take) take.givenUp = true;
    },
    handingOver,
    /** The key-up that the wait counts from; 0 when nothing is awaited. */
    processingStartedAt: () => waitedFor()?.endedAt ?? 0,
    isBusy: () => open !== null || ended.some(isUnderWay),
  };
}
