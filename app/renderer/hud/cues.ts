const MS_PER_CHAR = 45;
const PAGE_MIN_MS = 1100;
const PAGE_MAX_MS = 3600;
const MOST_WAITING = 2;

/** A sentence of a call: what is shown big, and what was said. */
export interface Cue {
  id: string;
  text: string;
  orig: string;
}

/** One sentence at a time, page by page; none is shown twice. */
export function createCues(paginate: (text: string) => string[]) {
  let cue: Cue | null = null;
  let pages: string[] = [];
  let page = 0;
  let shownAt = 0;
  let queue: Cue[] = [];
  const seen = new Set<string>();

  function show(next: Cue, now: number): void {
    cue = next;
    pages = paginate(next.text);
    page = 0;
    shownAt = now;
  }

  /** The page that is being read stays, however the sentence grows round it. */
  function layOut(): void {
    if (!cue) return;
    const current = pages[page] ?? '';
    pages = paginate(cue.text);
    const same = pages.indexOf(current);
    page = same >= 0 ? same : Math.min(page, pages.length - 1);
  }

  function pageTime(): number {
    const length = (pages[page] ?? '').length;
    const time = Math.min(PAGE_MAX_MS, Math.max(PAGE_MIN_MS, length * MS_PER_CHAR));
    return queue.length > 1 ? time / 2 : time;
  }

  function rest(): void {
    cue = null;
    pages = [];
    queue = [];
  }

  return {
    layOut,
    shown: () => cue && { text: pages[page] ?? '', orig: cue.orig },

    take(lines: readonly Cue[]): void {
      for (const line of lines) {
        const waiting = queue.findIndex(({ id }) => id === line.id);
        if (line.id === cue?.id) {
          const isNew = line.text !== cue.text;
          cue = line;
          if (isNew) layOut();
        } else if (waiting >= 0) queue[waiting] = line;
        else if (!seen.has(line.id)) {
          seen.add(line.id);
          queue.push(line);
        }
      }
      queue = queue.slice(-MOST_WAITING);
    },

    /** Goes on when its time has come. Gives the time until then; null while nothing follows. */
    step(now: number): number | null {
      const left = cue ? shownAt + pageTime() - now : 0;
      if (left > 0) return left;
      const next = page + 1 < pages.length ? null : queue.shift();
      if (next === undefined) return null;
      if (next) show(next, now);
      else {
        page += 1;
        shownAt = now;
      }
      return pageTime();
    },

    /** The call has fallen quiet. */
    rest,
    /** Another call, which numbers its sentences anew, or another language. */
    restart(): void {
      rest();
      seen.clear();
    },
  };
}
