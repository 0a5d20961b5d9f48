import { PASTE_DELAY_MS, PASTE_SETTLE_MIN_MS } from '../core/constants';
import { pause } from '../core/pause';
import type { InputResult, PlatformAdapter } from '../platform/contract';
import { PASTE_SELECTION } from '../platform/paste-chord';
import type { ClipboardCarrier, Delivery } from './clipboard';
import { needsBlank } from './continuation';

const PASTE_TARGET_FRESH_MS = 2500;
const FOCUS_SETTLES_MS = 150;

export interface InsertionPorts {
  platform: Pick<
    PlatformAdapter,
    | 'focusedWindowClass'
    | 'programInFront'
    | 'focusedWindow'
    | 'nobodyInFront'
    | 'pasteChordFor'
    | 'sendChord'
    | 'sendUndo'
    | 'typeText'
  >;
  clipboard: ClipboardCarrier;
  /** For the terminals that paste nothing else. */
  writeSelection(text: string): Promise<void>;
  /** Our own window is in front, and no field of it has the caret. */
  windowSwallowsKeys(): boolean;
  settings(): { readonly insertMode: string };
  /** The last key-up, 0 when no dictation is being processed. */
  processingStartedAt(): number;
  /** Rises when the person does anything else than dictate; see the triggers. */
  touches(): number;
}

export type TextInsertion = ReturnType<typeof createTextInsertion>;

export function createTextInsertion(ports: InsertionPorts) {
  const { platform, clipboard, settings, processingStartedAt } = ports;
  let target: { at: number; window: number | undefined; cls: Promise<string> } | null = null;
  let pastedAt = 0;
  /** The last dictation, for as long as the cursor must still stand behind it. */
  let last: { text: string; window: number; touches: number } | null = null;

  const askClass = () => platform.focusedWindowClass().catch(() => '');

  /** At the key-up: the question is answered while the recognition runs, not when the text is waiting. */
  function notePasteTarget(): void {
    pastedAt = 0;
    target = { at: Date.now(), window: platform.focusedWindow?.(), cls: askClass() };
  }

  /** The person may have gone on to another program while the text was being written. */
  function pasteTargetClass(): Promise<string> {
    const asked = target && Date.now() - target.at < PASTE_TARGET_FRESH_MS ? target : null;
    return asked && asked.window === platform.focusedWindow?.() ? asked.cls : askClass();
  }

  function pasting(): Delivery {
    let chord = '';
    return {
      async prepare(text) {
        chord = platform.pasteChordFor((await pasteTargetClass()) || ((await platform.programInFront?.()) ?? ''));
        if (chord === PASTE_SELECTION) await ports.writeSelection(text);
        const keyUp = processingStartedAt();
        const sinceKeyUp = keyUp === 0 ? PASTE_DELAY_MS : Date.now() - keyUp;
        await pause(Math.max(PASTE_SETTLE_MIN_MS, PASTE_DELAY_MS - sinceKeyUp));
      },
      pastes: () => chord !== PASTE_SELECTION,
      async sendKeys() {
        const result = await platform.sendChord(chord);
        if (result.ok) pastedAt = Date.now();
        return result;
      },
    };
  }

  function continues(text: string): boolean {
    if (!last || last.touches !== ports.touches() || !needsBlank(last.text, text)) return false;
    return last.window === platform.focusedWindow?.();
  }

  /** While the focus goes from one window to the other, none has it. */
  async function isLost(): Promise<boolean> {
    const wouldBe = () => ports.windowSwallowsKeys() || platform.nobodyInFront?.() === true;
    if (!wouldBe()) return false;
    await pause(FOCUS_SETTLES_MS);
    return wouldBe();
  }

  /** Whatever the mode and the outcome, the text is on the clipboard afterwards or has been inserted. */
  async function bring(text: string, isDictated: boolean): Promise<InputResult> {
    if (!text.trim()) return { ok: true, method: 'noop' };
    const mode = settings().insertMode;
    if (mode === 'copy') {
      await clipboard.leave(text);
      return { ok: true, method: 'clipboard' };
    }
    const delivery: Delivery = mode === 'type' ? { sendKeys: platform.typeText } : pasting();
    return clipboard.carry(text, {
      ...delivery,
      written: () => (isDictated && continues(text) ? ` ${text}` : text),
      async sendKeys(written) {
        // Asked now: the person may have gone elsewhere while the text waited for its turn.
        if (isDictated && (await isLost())) return { ok: true, method: 'clipboard' };
        const touches = ports.touches();
        const result = await delivery.sendKeys(written);
        const window = platform.focusedWindow?.();
        last = result.ok && isDictated && window ? { text, window, touches } : null;
        return result;
      },
    });
  }

  return {
    insert: (text: string) => bring(text, false),
    /** One sentence after the other, with a blank between them where it belongs. */
    insertDictated: (text: string) => bring(text, true),
    /** Has the window take back what was inserted last. */
    undo: () =>
      clipboard.press(() => {
        last = null;
        return platform.sendUndo();
      }),
    notePasteTarget,
    pasteTargetClass,
    /** When the last paste chord was sent; 0 since the last key-up. */
    pastedAt: () => pastedAt,
  };
}
