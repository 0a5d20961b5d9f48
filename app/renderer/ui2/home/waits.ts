import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** How long the cloud took for the last spoken dictation; 0 when that is not known. */
    cloudMs(): number;
    /** The time from the end of the speech, or from the sending of typed words, to the text. */
    readonly wait: Wait;
  }
}

export interface Wait {
  /** Words that were typed are sent next: the wait for them says nothing of the cloud's ear. */
  typedNext(): void;
  begin(): void;
  end(ear: 'cloud' | 'local'): void;
  ms(): number;
}

const KEY = 'murvo.cloudMs';

function stored(): number {
  try {
    return Number(localStorage.getItem(KEY)) || 0;
  } catch {
    return 0;
  }
}

function store(ms: number) {
  try {
    localStorage.setItem(KEY, String(ms));
  } catch {
    // It holds until the window closes.
  }
}

export const joinWaits: Join<'cloudMs' | 'wait'> = () => {
  let cloudMs = stored();
  let from: number | null = null;
  let ms = 0;
  let spoken = true;
  let typed = false;
  return {
    cloudMs: () => cloudMs,
    wait: {
      typedNext() {
        typed = true;
      },
      begin() {
        from = performance.now();
        spoken = !typed;
        typed = false;
      },
      end(ear) {
        if (from === null) return;
        ms = performance.now() - from;
        from = null;
        if (!spoken || ear === 'local') return;
        cloudMs = Math.round(ms);
        store(cloudMs);
      },
      ms: () => ms,
    },
  };
};
