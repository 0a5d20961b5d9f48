let count = 0;

/**
 * Where a page hears a sound file of this computer. Each address is new: the engine keeps a sound by its address, and the
 * next answer's file often has the last one's name.
 */
export function soundAddress(path: string): string {
  count += 1;
  return `murvo-file://sound${path.split('/').map(encodeURIComponent).join('/')}?${count}`;
}
