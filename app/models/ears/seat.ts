export interface Seated {
  /** False: its process has ended. */
  isThere(): boolean;
  /** Once it has done what it was asked for. */
  release(): Promise<void>;
}

export interface SeatPorts<Name, Model> {
  load(name: Name): Promise<Model>;
  /** How long it may stay without work. */
  idleMs: number;
  /** One has been loaded, or let go. */
  changed(what: 'loaded' | 'let go', name: Name): void;
}

interface Stay<Name, Model> {
  name: Name;
  model: Promise<Model>;
  /** None while it is being loaded. */
  loaded: Model | null;
  work: Set<Promise<unknown>>;
}

/**
 * Room for one model in memory. Another one waits until the first has done all that was asked of it before, and whoever
 * asks for the first again waits behind that one in turn.
 */
export function createSeat<Name, Model extends Seated>({ load, idleMs, changed }: SeatPorts<Name, Model>) {
  let stay: Stay<Name, Model> | null = null;
  /** The one in memory, which may still work for those who asked before. */
  let seated: { name: Name; model: Model } | null = null;
  /** Over when all before have left. */
  let empty: Promise<void> = Promise.resolve();
  let idle: NodeJS.Timeout | undefined;

  async function leave({ name, model, work }: Stay<Name, Model>): Promise<void> {
    const loaded = await model.catch(() => null);
    await Promise.allSettled(work);
    if (!loaded?.isThere()) return;
    await loaded.release();
    seated = null;
    changed('let go', name);
  }

  function release(): Promise<void> {
    clearTimeout(idle);
    const left = stay;
    stay = null;
    if (left) empty = empty.then(() => leave(left));
    return empty;
  }

  function enter(name: Name): Stay<Name, Model> {
    if (stay?.name === name && (stay.loaded === null || stay.loaded.isThere())) return stay;
    const mine: Stay<Name, Model> = {
      name,
      model: release().then(() => load(name)),
      loaded: null,
      work: new Set(),
    };
    stay = mine;
    mine.model.then(
      (model) => {
        mine.loaded = model;
        seated = { name, model };
        changed('loaded', name);
      },
      () => {
        if (stay === mine) stay = null;
      },
    );
    return mine;
  }

  return {
    use<Result>(name: Name, work: (model: Model) => Promise<Result>): Promise<Result> {
      const mine = enter(name);
      clearTimeout(idle);
      const done = mine.model.then(work);
      mine.work.add(done);
      const over = () => {
        mine.work.delete(done);
        if (stay !== mine || mine.work.size > 0) return;
        clearTimeout(idle);
        idle = setTimeout(release, idleMs).unref();
      };
      done.then(over, over);
      return done;
    },
    release,
    /** The one that is there, or will be once what was asked before is done. */
    next: () => stay?.name ?? null,
    isLoading: () => stay !== null && stay.loaded === null,
    loaded: () => (seated?.model.isThere() ? seated.name : null),
  };
}
