import type { PlatformSettings } from './contract';

/** Some old terminals know no key for the clipboard, only this one for what is selected. */
export const PASTE_SELECTION = 'shift+Insert';
export const pastesSelection = (windowClass: string) => /xterm|rxvt/i.test(windowClass);

/** Terminals keep the plain chord for themselves. The list is the person's, and its entries are parts of class names. */
export function pasteChordFor(windowClass: string, settings: PlatformSettings | null | undefined): string {
  const listed = settings?.terminalClasses;
  const wanted = windowClass.toLowerCase();
  const isTerminal =
    Array.isArray(listed) &&
    listed.some((entry: unknown) => typeof entry === 'string' && wanted.includes(entry.toLowerCase()));
  return isTerminal ? 'ctrl+shift+v' : 'ctrl+v';
}
