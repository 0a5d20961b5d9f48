import type { AgentCard } from '../shared/agents';

/** Where a request was spoken, and to whom. */
export interface Spoken {
  readonly connectionId: string | null;
  readonly target: AgentCard['target'];
  /** What had the keyboard. */
  readonly app: string;
}

/** The recording that the call name alone has asked for; cancelled once its card was dismissed. */
export interface ListenTake extends Spoken {
  readonly cancelled?: boolean;
}

const ARMED_MS = 5000;

/** Knows which recording is a request: the first after a call name alone, when it comes at once. */
export function createListening() {
  let armed: { from: Spoken; at: number } | null = null;
  let take: ListenTake | null = null;

  return {
    arm(from: Spoken): void {
      armed = { from, at: performance.now() };
    },
    /** True: it is the request. */
    recordingStarted(): boolean {
      take = armed && performance.now() - armed.at < ARMED_MS ? armed.from : null;
      armed = null;
      return take !== null;
    },
    /** Every dictation asks as it arrives. */
    claim(): ListenTake | null {
      const claimed = take;
      take = null;
      return claimed;
    },
    /** True: there is a recording to discard. One that is on its way already claims the cancelled take, and goes nowhere. */
    callOff(): boolean {
      armed = null;
      if (!take || take.cancelled) return false;
      take = { ...take, cancelled: true };
      return true;
    },
    forget(): void {
      armed = null;
      take = null;
    },
  };
}
