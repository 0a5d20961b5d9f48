/** Rows of blue, green, red and alpha, the colours premultiplied. */
export interface IconImage {
  width: number;
  height: number;
  bgra: Uint8Array;
}

export type Pixmap = readonly [width: number, height: number, argb: Uint8Array];

/** The same pixels as tray hosts read them: alpha first, the colours freed of it. */
export function argb(bgra: Uint8Array, width: number, height: number): Uint8Array {
  const out = new Uint8Array(width * height * 4);
  const end = Math.min(out.length, bgra.length);
  for (let at = 0; at + 4 <= end; at += 4) {
    const [blue = 0, green = 0, red = 0, alpha = 0] = bgra.subarray(at, at + 4);
    const free = (colour: number) => (alpha === 0 ? 0 : Math.min(255, Math.round((colour * 255) / alpha)));
    out.set([alpha, free(red), free(green), free(blue)], at);
  }
  return out;
}

/** Images whose size and pixels do not agree are left out. */
export function pixmaps(images: readonly IconImage[]): Pixmap[] {
  return images
    .filter(({ width, height, bgra }) => width > 0 && height > 0 && bgra.length >= width * height * 4)
    .map(({ width, height, bgra }) => [width, height, argb(bgra, width, height)]);
}
