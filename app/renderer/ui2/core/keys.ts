import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    readonly isMac: boolean;
    /** A shortcut as the person's system writes it; only for showing. */
    keyLabel(accelerator: string): string;
    /** The key has been held since an earlier press; `event.repeat` alone does not know all of these. */
    isRepeat(event: KeyboardEvent): boolean;
  }
}

/** In the order a Mac names them. */
const MODIFIERS: readonly (readonly [glyph: string, ...names: string[]])[] = [
  ['⌃', 'control', 'ctrl'],
  ['⌥', 'alt', 'option', 'altgr'],
  ['⇧', 'shift'],
  ['⌘', 'command', 'cmd', 'commandorcontrol', 'cmdorctrl', 'super', 'meta'],
];
const KEYS = new Map([
  ['return', '↩'],
  ['enter', '↩'],
  ['backspace', '⌫'],
  ['delete', '⌦'],
  ['tab', '⇥'],
  ['escape', '⎋'],
  ['esc', '⎋'],
  ['up', '↑'],
  ['down', '↓'],
  ['left', '←'],
  ['right', '→'],
  ['pageup', '⇞'],
  ['pagedown', '⇟'],
  ['home', '↖'],
  ['end', '↘'],
]);

/** Not the pill's: here keys have signs as well, and the pill spells them out. */
export function macKeyLabel(accelerator: string): string {
  const parts = accelerator
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);
  const glyphOf = (part: string) => MODIFIERS.find(([, ...names]) => names.includes(part.toLowerCase()))?.[0];
  const held = new Set(parts.map(glyphOf));
  const keys = parts.filter((part) => !glyphOf(part)).map((part) => KEYS.get(part.toLowerCase()) ?? part);
  return [...MODIFIERS.map(([glyph]) => glyph).filter((glyph) => held.has(glyph)), ...keys].join('');
}

type Key = Pick<KeyboardEvent, 'code' | 'timeStamp'>;

/** X11 tells some repeats as a release and a press, up to 12 ms apart. Nobody presses that fast. */
const HELD_MS = 50;

export function createRepeats() {
  let last: Key = { code: '', timeStamp: 0 };
  return {
    released({ code, timeStamp }: Key) {
      last = { code, timeStamp };
    },
    isRepeat: ({ repeat, code, timeStamp }: Key & Pick<KeyboardEvent, 'repeat'>) =>
      repeat || (code === last.code && timeStamp - last.timeStamp < HELD_MS),
  };
}

export const joinKeys: Join<'isMac' | 'keyLabel' | 'isRepeat'> = ({ api }) => {
  const isMac = api.platform === 'darwin';
  const { released, isRepeat } = createRepeats();
  window.addEventListener('keyup', released, true);
  return { isMac, keyLabel: (accelerator) => (isMac ? macKeyLabel(accelerator) : accelerator), isRepeat };
};
