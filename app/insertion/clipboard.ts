import { PASTE_DELAY_MS } from '../core/constants';
import { pause } from '../core/pause';
import type { InputResult } from '../platform/contract';

const READ_TIMEOUT_MS = 300;
const RESTORE_AFTER_MS = 1200;
const ARRIVAL_CHECKS = 15;
const ARRIVAL_PAUSE_MS = 20;

export interface CarrierPorts {
  /** Null: the owner did not answer in time, or not with the whole text. */
  readClipboardText(timeoutMs: number): Promise<string | null>;
  /** The program's own write, which the clipboard watch passes by. */
  writeOwnClipboard(text: string): void;
  settings(): { readonly restoreClipboard: boolean };
  /**
   * The end of the recording that modifier keys are holding open, or null. Sending keys lets go of held modifiers, and
   * would cut that recording short.
   */
  heldRecording(): Promise<void> | null;
}

export interface Delivery {
  /** What has to happen between the clipboard and the keys. May come twice. */
  prepare?(): Promise<void>;
  sendKeys(): Promise<InputResult>;
}

export interface ClipboardCarrier {
  /**
   * Puts `text` on the clipboard, has it brought into a window, and gives the person their own clip back. When that
   * fails, the text stays there to be pasted by hand.
   */
  carry(text: string, delivery: Delivery): Promise<InputResult>;
  /** The text is there to stay. What the person copies themselves is written as theirs. */
  leave(text: string, write?: (text: string) => void): Promise<void>;
}

/** Every insertion goes through the one clipboard there is: one carrier serves them all, one after the other. */
export function createClipboardCarrier(ports: CarrierPorts): ClipboardCarrier {
  /** The person's clip, and the text of ours that stands in its place until it is given back. */
  let due: { text: string; before: string } | null = null;
  let turn = Promise.resolve();

  /** The next one waits until the window has had time to fetch what it was told to paste. */
  async function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const mine = turn;
    let end = () => {};
    turn = new Promise((resolve) => {
      end = resolve;
    });
    await mine;
    try {
      return await work();
    } finally {
      setTimeout(end, PASTE_DELAY_MS);
    }
  }

  const read = () => ports.readClipboardText(READ_TIMEOUT_MS).catch(() => null);

  async function occupy(text: string): Promise<void> {
    const taken = due;
    due = null;
    const found = ports.settings().restoreClipboard ? await read() : null;
    const before = taken && found === taken.text ? taken.before : found;
    ports.writeOwnClipboard(text);
    if (before !== null) due = { text, before };
  }

  /** Another process writes the clipboard. Were it late, the person's own clip would be pasted in place of the text. */
  async function arrival(text: string): Promise<void> {
    for (let check = 0; check < ARRIVAL_CHECKS; check++) {
      const found = await read();
      if (found === null || unspaced(found) === unspaced(text)) return;
      await pause(ARRIVAL_PAUSE_MS);
    }
  }

  function giveBackLater(): void {
    const mine = due;
    if (!mine) return;
    setTimeout(async () => {
      const found = due === mine ? await read() : null;
      if (due !== mine) return;
      due = null;
      // Anything else there is a newer copy of the person's.
      if (found === mine.text) ports.writeOwnClipboard(mine.before);
    }, RESTORE_AFTER_MS);
  }

  return {
    carry: (text, { prepare, sendKeys }) =>
      inTurn(async () => {
        do {
          await ports.heldRecording();
          await occupy(text);
          await Promise.all([prepare?.(), arrival(text)]);
        } while (ports.heldRecording());
        const result = await sendKeys();
        if (result.ok) giveBackLater();
        else due = null;
        return result;
      }),
    leave: (text, write = ports.writeOwnClipboard) =>
      inTurn(async () => {
        due = null;
        write(text);
      }),
  };
}

/** Some systems store line breaks in their own way. */
const unspaced = (text: string) => text.replace(/\s+/g, '');
