/** The key names of the global hook with their codes. */
export type KeyTable = Readonly<Record<string, number>> & { readonly Ctrl: number; readonly CtrlRight: number };

const MODIFIERS = ['Ctrl', 'CtrlRight', 'Shift', 'ShiftRight', 'Alt', 'AltRight', 'Meta', 'MetaRight'];

/**
 * The push-to-talk keys as the hook numbers them. The table is handed in by the hook's own process:
 * importing the hook here would load its native library into the main process.
 */
export function triggerKeys(table: KeyTable) {
  const names = new Map(Object.entries(table).map(([name, code]) => [code, name]));
  const modifiers = new Set(MODIFIERS.map((name) => table[name]));
  return {
    PTT_LEFT_KEYCODE: table.Ctrl,
    PTT_RIGHT_KEYCODE: table.CtrlRight,
    /** None for any key but a modifier: what a person types never reaches the log. */
    debugLine(event: 'keydown' | 'keyup', code: number): string | null {
      if (!modifiers.has(code)) return null;
      return `${event.padEnd(7)} keycode=${code} (${names.get(code) ?? '?'})`;
    },
  };
}

export const debugKeys = (): boolean => process.env.MURVO_DEBUG_KEYS === '1';
