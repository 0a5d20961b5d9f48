export interface OwnerPorts {
  /** A recording under way outlives no reload. */
  isRecording(): boolean;
  reload(): void;
}

/** Knows whose page this is, and starts it anew for anybody else, so that nothing of one person passes to the next. */
export function createOwnerWatch({ isRecording, reload }: OwnerPorts) {
  let owner = '';
  let isStale = false;
  let signIns = 0;

  function reloadIfStale() {
    if (!isStale || signIns > 0 || isRecording()) return;
    isStale = false;
    reload();
  }

  return {
    reloadIfStale,
    signedIn(address: string) {
      // However it was typed this time.
      const email = address.trim().toLowerCase();
      // An account that only now gets its address is still the same.
      if (owner && email) isStale = owner !== email;
      owner ||= email;
      reloadIfStale();
    },
    /** Whoever signs somebody in still has things to save when the answer comes. */
    async during<Reply>(signIn: Promise<Reply>): Promise<Reply> {
      signIns++;
      try {
        return await signIn;
      } finally {
        setTimeout(() => {
          signIns--;
          reloadIfStale();
        });
      }
    },
  };
}
