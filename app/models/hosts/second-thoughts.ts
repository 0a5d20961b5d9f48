/** True: somebody speaks. Null: nobody does, and the short voice told of just before was none either. */
export type Verdict = boolean | null;

/** All in windows. A longer voice is no mistake. */
const SHORT = 14;
/** A detector tells of a voice this late, and this late of its end. */
const LATE = 11;
const END_LATE = 6;
/** What played before it, with some room in between. */
const BEFORE = 34;
const ROOM = 3;
const KEPT = BEFORE + ROOM + LATE + SHORT + 1;
/** A syllable. */
const LOUD_FOR = 4;
/** In power: two decibels. */
const LOUDER = 1.6;

const powerOf = (windows: readonly Float32Array[]) =>
  windows.reduce((sum, window) => sum + window.reduce((all, sample) => all + sample * sample, 0), 0) / windows.length;

/**
 * For a moment music can sound like somebody. It was nobody if it was no louder than what played before, and `isVoice`
 * finds none when it hears just that stretch.
 */
export function createSecondThoughts(isVoice: (windows: readonly Float32Array[]) => boolean) {
  const last: Float32Array[] = [];
  let spoken = 0;

  function wasNobody(length: number): boolean {
    const begin = last.length - 1 - length - LATE;
    if (begin <= ROOM) return false;
    const before = last.slice(0, begin - ROOM);
    const syllables = last.slice(begin, -END_LATE - ROOM).map((_, at) => last.slice(begin + at, begin + at + LOUD_FOR));
    return (
      Math.max(...syllables.map(powerOf)) < LOUDER * powerOf(before) && !isVoice(last.slice(Math.max(0, begin - LATE)))
    );
  }

  return (window: Float32Array, speaks: boolean): Verdict => {
    last.push(window);
    if (last.length > KEPT) last.shift();
    if (speaks) {
      spoken += 1;
      return true;
    }
    const length = spoken;
    spoken = 0;
    return length > 0 && length <= SHORT && wasNobody(length) ? null : false;
  };
}
