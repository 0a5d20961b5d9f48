interface Coming {
  /** When it arrived, or was first asked for. */
  at: number;
  recording: Promise<Uint8Array | null>;
  arrive(recording: Uint8Array | null): void;
}

const KEPT_MS = 30_000;

/** The recordings of what this computer hears. Their samples come first; only the service needs the file. */
export function createLateRecordings() {
  const all = new Map<unknown, Coming>();

  function comingOf(serial: unknown): Coming {
    const known = all.get(serial);
    if (known) return known;
    let arrive: Coming['arrive'] = () => {};
    const recording = new Promise<Uint8Array | null>((resolve) => {
      arrive = resolve;
    });
    const coming = { at: performance.now(), recording, arrive };
    all.set(serial, coming);
    return coming;
  }

  return {
    /** Null: the page could not read it. */
    arrived(serial: unknown, recording: Uint8Array | null): void {
      for (const [known, { at }] of all) if (performance.now() - at > KEPT_MS) all.delete(known);
      const coming = comingOf(serial);
      coming.at = performance.now();
      coming.arrive(recording);
    },

    /** Null when it does not come in time. */
    async wait(serial: unknown, ms: number): Promise<Uint8Array | null> {
      let timer: NodeJS.Timeout | undefined;
      const late = new Promise<null>((resolve) => {
        timer = setTimeout(resolve, ms, null);
      });
      const recording = await Promise.race([comingOf(serial).recording, late]);
      clearTimeout(timer);
      return recording;
    },
  };
}
