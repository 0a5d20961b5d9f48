/** The subtitles in the pill, with what lies between them and the screen's lower edge. */
const STRIP = { width: 880, height: 133 };

/** On its screen. */
export interface WindowPlace {
  left: number;
  right: number;
  bottom: number;
  /** A low window is zoomed out. */
  zoom: number;
  /** The part that windows may take. */
  screen: { left: number; right: number; bottom: number };
}

/** How much of the page's lower end lies under the subtitles. */
export function coveredBySubtitles({ left, right, bottom, zoom, screen }: WindowPlace): number {
  const middle = (screen.left + screen.right) / 2;
  const isBeside = left >= middle + STRIP.width / 2 || right <= middle - STRIP.width / 2;
  return isBeside ? 0 : Math.max(0, Math.round((bottom - (screen.bottom - STRIP.height)) / zoom));
}

export function windowPlace(): WindowPlace {
  // Every engine of ours knows where that part begins; the standard does not.
  const {
    availLeft = 0,
    availTop = 0,
    availWidth,
    availHeight,
  }: Screen & { availLeft?: number; availTop?: number } = window.screen;
  return {
    left: screenX,
    right: screenX + outerWidth,
    bottom: screenY + outerHeight,
    zoom: outerHeight / innerHeight || 1,
    screen: { left: availLeft, right: availLeft + availWidth, bottom: availTop + availHeight },
  };
}
