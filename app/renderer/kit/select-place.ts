export interface PanelPlace {
  left: number;
  width: number;
  /** Exactly one of the two is set: the panel hangs below its button or stands on it. */
  top?: number;
  bottom?: number;
  listHeight: number;
}

const MARGIN = 10;
const GAP = 6;

/** Where the list of a drop-down goes, in window coordinates. */
export function placePanel(
  button: { left: number; top: number; bottom: number; width: number },
  windowWidth: number,
  windowHeight: number,
  hasFilter: boolean,
): PanelPlace {
  const below = windowHeight - button.bottom - MARGIN;
  const above = button.top - MARGIN;
  const upward = below < 180 && above > below;
  const room = Math.min(Math.max(upward ? above : below, 120), 260);
  const width = Math.max(button.width, 190);
  return {
    left: Math.max(Math.min(button.left, windowWidth - MARGIN - width), MARGIN),
    width,
    ...(upward ? { bottom: windowHeight - button.top + GAP } : { top: button.bottom + GAP }),
    listHeight: room - (hasFilter ? 46 : 12),
  };
}
