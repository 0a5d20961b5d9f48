interface Change<Item> {
  readonly key: string;
  readonly apply: (items: readonly Item[]) => readonly Item[];
  /** What was asked for after this moment has the change in it. */
  until: number;
}

/**
 * Lists as the service answered them, with what was changed here laid over. An answer knows only what the service had when it
 * was asked for: however late it comes, it brings no deleted entry back and no old text. A change that is taken back leaves
 * every other one as it is.
 */
export function createLists<Item>() {
  let clock = 0;
  let changes: readonly Change<Item>[] = [];

  function createList() {
    let answer: readonly Item[] | null = null;
    let askedAt = 0;
    let shown: readonly Item[] | null = null;
    let drawnFrom: unknown = null;

    return {
      /** Null: not read yet. */
      items(): readonly Item[] | null {
        if (drawnFrom !== changes) {
          const newer = changes.filter(({ until }) => until > askedAt);
          shown = answer && newer.reduce((items, { apply }) => apply(items), answer);
          drawnFrom = changes;
        }
        return shown;
      },
      /** False: the answer to a later question is there already. Null leaves nothing in the list. */
      take(items: readonly Item[] | null, asked: number): boolean {
        if (asked < askedAt) return false;
        answer = items;
        askedAt = asked;
        drawnFrom = null;
        return true;
      },
    };
  }

  return {
    createList,
    /** The moment at which something is asked for. */
    now: () => ++clock,
    /** Shows in every list at once. Of one key only the newest change counts that the service has. */
    change(key: string, apply: Change<Item>['apply']) {
      const change: Change<Item> = { key, apply, until: Number.POSITIVE_INFINITY };
      changes = [...changes, change];
      return {
        done() {
          const isOlder = (other: Change<Item>) => other.key === key && Number.isFinite(other.until);
          changes = changes.filter((other) => !isOlder(other));
          change.until = ++clock;
        },
        takeBack() {
          changes = changes.filter((other) => other !== change);
        },
      };
    },
  };
}
