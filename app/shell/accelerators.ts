/** A shortcut as the X server knows it: the symbol on the key, and the modifiers' bits. */
export interface KeyCombination {
  symbol: number;
  modifiers: number;
}

const SHIFT = 1;
const CONTROL = 4;
const ALT = 8;
const SUPER = 64;

const MODIFIERS: Record<string, number> = {
  shift: SHIFT,
  control: CONTROL,
  ctrl: CONTROL,
  commandorcontrol: CONTROL,
  cmdorctrl: CONTROL,
  alt: ALT,
  option: ALT,
  super: SUPER,
  meta: SUPER,
  command: SUPER,
  cmd: SUPER,
};

const SYMBOLS: Record<string, number> = {
  space: 0x20,
  plus: 0x2b,
  return: 0xff0d,
  enter: 0xff0d,
  tab: 0xff09,
  backspace: 0xff08,
  delete: 0xffff,
  insert: 0xff63,
  escape: 0xff1b,
  esc: 0xff1b,
  home: 0xff50,
  end: 0xff57,
  pageup: 0xff55,
  pagedown: 0xff56,
  up: 0xff52,
  down: 0xff54,
  left: 0xff51,
  right: 0xff53,
  printscreen: 0xff61,
  capslock: 0xffe5,
  nummult: 0xffaa,
  numadd: 0xffab,
  numsub: 0xffad,
  numdec: 0xffae,
  numdiv: 0xffaf,
  numlock: 0xff7f,
  scrolllock: 0xff14,
  volumeup: 0x1008ff13,
  volumedown: 0x1008ff11,
  volumemute: 0x1008ff12,
  medianexttrack: 0x1008ff17,
  mediaprevioustrack: 0x1008ff16,
  mediastop: 0x1008ff15,
  mediaplaypause: 0x1008ff14,
};
for (let key = 1; key <= 24; key += 1) SYMBOLS[`f${key}`] = 0xffbd + key;
for (let key = 0; key <= 9; key += 1) SYMBOLS[`num${key}`] = 0xffb0 + key;

/** "Control+Shift+Space", "Super++", "F8". Throws for a text that names no key. */
export function parseAccelerator(accelerator: string): KeyCombination {
  // A last plus sign is the key itself.
  const parts = accelerator.replace(/\+$/, 'plus').split('+');
  const key = parts.pop()?.trim().toLowerCase() ?? '';
  let modifiers = 0;
  for (const part of parts) {
    const bit = MODIFIERS[part.trim().toLowerCase()];
    if (bit === undefined) throw new Error(`no such shortcut: ${accelerator}`);
    modifiers |= bit;
  }
  const symbol = /^[!-~]$/.test(key) ? key.charCodeAt(0) : SYMBOLS[key];
  if (symbol === undefined) throw new Error(`no such shortcut: ${accelerator}`);
  return { symbol, modifiers };
}
