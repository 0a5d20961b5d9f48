/** A row of values as it is laid out, in pixels; `box` is how much of it can be seen. */
export interface Row {
  box: number;
  width: number;
  items: readonly { left: number; width: number }[];
}

/** Where a value rests: its left edge this far inside the box. */
const REST = 26;
/** Past an end the row follows the hand only so much. */
const RUBBER = 0.3;
/** Of the way left, what remains after a 60th of a second. */
const GLIDE = 0.74;

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

export const minOffset = ({ box, width }: Row) => Math.min(0, box - width);

const restOffset = ({ items }: Row, index: number) => (index <= 0 ? 0 : REST - (items[index]?.left ?? REST));

export function rubber(row: Row, offset: number): number {
  const held = clamp(offset, minOffset(row), 0);
  return held + RUBBER * (offset - held);
}

/** The nearest place where the row rests with a whole value at its left. */
export function snap(row: Row, offset: number): number {
  const held = clamp(offset, minOffset(row), 0);
  if (held >= -1) return 0;
  const lowest = minOffset(row) - row.box / 2;
  let best = held;
  let nearest = Number.POSITIVE_INFINITY;
  for (const index of row.items.keys()) {
    const rest = restOffset(row, index);
    if (rest > 0 || rest < lowest || Math.abs(rest - held) >= nearest) continue;
    best = rest;
    nearest = Math.abs(rest - held);
  }
  return best;
}

/** Where the row rests for the chosen value: with one value before it, and the next one whole, if there is room. */
export function chosenTarget(row: Row, chosen: number, target: number): number {
  const { items, box } = row;
  if (chosen < 0) return snap(row, target);
  let first = Math.max(
    0,
    items.findIndex(({ left }) => left + target >= REST - 1),
  );
  if (chosen <= first) first = Math.max(0, chosen - 1);
  const next = items[chosen + 1];
  const wanted = next ?? items[chosen];
  if (!wanted) return 0;
  const room = next ? 6 : 0.09 * wanted.width + 13;
  while (first < chosen && restOffset(row, first) + wanted.left + wanted.width + room > box) first++;
  return restOffset(row, first);
}

/** One step of a glide; it takes the same time at any rate of frames. */
export function glideStep(offset: number, target: number, elapsedMs: number): number {
  const frames = clamp(elapsedMs / (1000 / 60), 0.1, 3);
  const next = offset + (target - offset) * (1 - GLIDE ** frames);
  return Math.abs(target - next) < 0.25 ? target : next;
}
