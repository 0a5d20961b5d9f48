const WIDTH = 392;
const MARGIN = 14;
const GAP = 10;
/** Keeps the title bar free. */
const TOP_LEAST = 54;

export interface PickerPlace {
  left: number;
  top: number;
  isAbove: boolean;
}

/** Over the control that opened it if there is room, else under it; all measured from the window's frame. */
export function placePicker(
  anchor: { centre: number; top: number; bottom: number },
  frame: { width: number; height: number },
  height: number,
): PickerPlace {
  const left = Math.max(MARGIN, Math.min(anchor.centre - WIDTH / 2, frame.width - WIDTH - MARGIN));
  const above = anchor.top - height - GAP;
  if (above >= TOP_LEAST) return { left, top: above, isAbove: true };
  return { left, top: Math.min(anchor.bottom + GAP, frame.height - height - MARGIN), isAbove: false };
}
