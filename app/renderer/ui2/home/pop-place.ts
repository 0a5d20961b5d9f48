export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface PopPlace {
  left: number;
  top: number;
  /** Set when the pop-up has to scroll. */
  maxHeight?: number;
}

const GAP = 8;
/** Lower than this a list is of no use, whatever it covers. */
const LEAST_HEIGHT = 160;

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** Below its control if there is room, else above, else where there is more room, and then it scrolls. */
export function placeNear(control: Box, size: { width: number; height: number }, room: Box): PopPlace {
  const left = clamp((control.left + control.right - size.width) / 2, room.left, room.right - size.width);
  const above = control.top - GAP - room.top;
  const below = room.bottom - control.bottom - GAP;
  const { height } = size;
  if (height <= below) return { left, top: control.bottom + GAP };
  if (height <= above) return { left, top: control.top - GAP - height };
  const maxHeight = Math.max(LEAST_HEIGHT, Math.min(height, Math.max(above, below)));
  return { left, maxHeight, top: below >= above ? control.bottom + GAP : control.top - GAP - maxHeight };
}

/** To the left of its control, at the height of its middle, as far as the room allows. */
export function placeBeside(control: Box, size: { width: number; height: number }, room: Box): PopPlace {
  const height = Math.min(size.height, room.bottom - room.top);
  return {
    left: control.left - GAP - size.width,
    top: clamp((control.top + control.bottom - height) / 2, room.top, room.bottom - height),
    ...(height < size.height && { maxHeight: height }),
  };
}
