import { PASTE_DELAY_MS } from '../core/constants';
import { pause } from '../core/pause';
import type { InputResult } from '../platform/contract';
import type { Clipboard, ClipboardContent } from '../shell/contract';
import type { HeldClip } from './clip-host';
import { isSameClip } from './same-clip';

const READ_TIMEOUT_MS = 300;
/** A busy computer answers late, and a copy of the person's is at stake. */
const PATIENT_MS = 1500;
const RESTORE_AFTER_MS = 1200;
/** A program that is busy comes to its keys late, and pastes what is on the clipboard by then. */
const TAKEN_WITHIN_MS = 10_000;
/** Less for the next text, which may be for another window. */
const NEXT_WITHIN_MS = 3000;
const LONGEST_NAP_MS = 100;
const ARRIVAL_CHECKS = 15;
const ARRIVAL_PAUSE_MS = 20;
/** Together they outlast the restart of a window host that died. */
const MOST_WRITES = 10;
const NOT_TAKEN: InputResult = {
  ok: false,
  method: 'none',
  error: 'the clipboard does not take the text',
  missing: 'clipboard',
};

export interface CarrierPorts {
  /** Before it is asked within a time limit. */
  wakeReader(): Promise<void>;
  /** Null: the owner did not answer in time, or not with the whole text. */
  readClipboardText(timeoutMs: number): Promise<string | null>;
  /** Keeps what is there in all its forms. Null: only its text can be had, or nothing. */
  holdClip(timeoutMs: number): Promise<HeldClip | null>;
  timesTaken: Clipboard['timesTaken'];
  /** The program's own write, which the clipboard watch passes by. */
  writeOwnClipboard(content: ClipboardContent): void;
  settings(): { readonly restoreClipboard: boolean };
  /**
   * The end of what the person's own keys are doing, or null. Sending keys lets go of held modifiers, and would cut short
   * the recording that they hold open.
   */
  keysInUse(): Promise<void> | null;
}

export interface Delivery {
  /** The text goes right behind the last one. */
  follows?(): boolean;
  /** How the text is written where it goes. Asked again before the keys: something may have been typed there meanwhile. */
  written?(): string;
  /** What has to happen between the clipboard and the keys. May come twice. */
  prepare?(written: string): Promise<void>;
  /** The window fetches the clip: the keys are those for a paste. */
  pastes?(): boolean;
  /** The method "clipboard" leaves the text there. */
  sendKeys(written: string): Promise<InputResult>;
}

type Fate = 'taken' | 'replaced';

interface PersonsClip {
  text: string;
  held?: HeldClip;
}

export interface ClipboardCarrier {
  /**
   * Puts `text` on the clipboard, has it brought into a window, and gives the person their own clip back. When that
   * fails, the text stays there to be pasted by hand.
   */
  carry(text: string, delivery: Delivery): Promise<InputResult>;
  /** Keys alone, which must not get between a text and its paste either. */
  press(sendKeys: () => Promise<InputResult>): Promise<InputResult>;
  /** The text is there to stay. What the person copies themselves is written as theirs. */
  leave(text: string, write?: (text: string) => void): Promise<void>;
  /** A paste by hand would bring it. */
  holds(text: string): Promise<boolean>;
}

/** Every insertion goes through the one clipboard there is: one carrier serves them all, one after the other. */
export function createClipboardCarrier(ports: CarrierPorts): ClipboardCarrier {
  /** The person's clip, and the text of ours that stands in its place until it is given back. */
  let due: { text: string; before: PersonsClip } | null = null;
  let turn = Promise.resolve();
  /** What has become of the text that a window was told to paste last. */
  let fate: Promise<Fate> = Promise.resolve('taken');

  const timesTaken = () => ports.timesTaken().catch(() => null);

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
      void Promise.all([pause(PASTE_DELAY_MS), Promise.race([fate, pause(NEXT_WITHIN_MS)])]).then(end);
    }
  }

  const read = (withinMs = READ_TIMEOUT_MS) => ports.readClipboardText(withinMs).catch(() => null);

  /** The first key of a recording may have become the recording itself meanwhile. */
  async function handsFree(): Promise<void> {
    for (let use = ports.keysInUse(); use; use = ports.keysInUse()) await use;
  }

  /** `taken` has not been given back yet. */
  async function personsClip(taken: typeof due): Promise<PersonsClip | null> {
    const withinMs = taken ? PATIENT_MS : READ_TIMEOUT_MS;
    const end = Date.now() + withinMs;
    const text = await read(withinMs);
    if (taken && text !== null && isSameClip(text, taken.text)) return taken.before;
    const held = await ports.holdClip(end - Date.now()).catch(() => null);
    if (held) return { text: text ?? '', held };
    // A clipboard that is empty or silent now holds nothing newer of theirs.
    if (!text && taken) return taken.before;
    return text === null ? null : { text };
  }

  async function occupy(text: string, written: string): Promise<void> {
    const restores = ports.settings().restoreClipboard;
    const taken = restores ? due : null;
    due = null;
    if (restores) await ports.wakeReader();
    const before = restores ? await personsClip(taken) : null;
    ports.writeOwnClipboard({ text: written });
    if (before) due = { text: written, before };
    else if (written !== text) due = { text: written, before: { text } };
  }

  /** Another process writes the clipboard. Were it late, the person's own clip would be pasted in place of the text. */
  async function hasArrived(text: string): Promise<boolean> {
    for (let check = 0; check < ARRIVAL_CHECKS; check++) {
      const found = await read();
      if (found === null || isSameClip(found, text)) return true;
      await pause(ARRIVAL_PAUSE_MS);
    }
    return false;
  }

  /** What is on the clipboard once the keys may go; null when nothing can be put there. */
  async function prepared(text: string, { follows, written = () => text, prepare }: Delivery): Promise<string | null> {
    let writes = 0;
    while (writes < MOST_WRITES) {
      await handsFree();
      // A busy window would paste this text in place of the last one, too.
      if (follows?.()) await fate;
      const now = written();
      await occupy(text, now);
      const [hasCome] = await Promise.all([hasArrived(now), prepare?.(now)]);
      // What somebody has copied meanwhile would be pasted in place of the text.
      const found = (await read()) ?? now;
      if (written() !== now || ports.keysInUse()) continue;
      if (hasCome && isSameClip(found, now)) {
        // Tidied by a tool it is the tool's, and nobody would tell us when the window has fetched it.
        if (found !== now) ports.writeOwnClipboard({ text: found });
        return now;
      }
      writes += 1;
    }
    return null;
  }

  async function learnFate(written: string, before: number): Promise<Fate> {
    const end = Date.now() + TAKEN_WITHIN_MS;
    for (let nap = 5; Date.now() < end; nap = Math.min(LONGEST_NAP_MS, 2 * nap)) {
      // Most windows fetch it within a few of these.
      await pause(nap);
      const now = await timesTaken();
      if (now?.times !== before) break;
      if (now.isOurs) continue;
      const found = await read();
      // A clipboard manager has only made it its own.
      return found === null || isSameClip(found, written) ? 'taken' : 'replaced';
    }
    return 'taken';
  }

  async function deliver(text: string, delivery: Delivery) {
    let isSecond = false;
    for (;;) {
      const written = await prepared(text, delivery);
      if (written === null) return { written, result: NOT_TAKEN };
      const before = delivery.pastes?.() ? await timesTaken() : null;
      const result = await delivery.sendKeys(written);
      if (result.isHeldBack) continue;
      fate = before && hasLeft(result) ? learnFate(written, before.times) : Promise.resolve('taken');
      const isReplaced = (await Promise.race([fate, pause(PASTE_DELAY_MS)])) === 'replaced';
      // A program that changes each clip would have it pasted for ever.
      if (!isReplaced || isSecond) return { written, result };
      // Somebody has copied something in the very moment of the keys, and the window pastes that.
      isSecond = true;
      await pause(PASTE_DELAY_MS);
    }
  }

  function giveBackLater(): void {
    const mine = due;
    if (!mine) return;
    void Promise.all([pause(RESTORE_AFTER_MS), fate]).then(async () => {
      if (due !== mine) return;
      const { text, held } = mine.before;
      const before = (await held?.()) ?? { text };
      const found = await read(PATIENT_MS);
      if (due !== mine) return;
      // Anything else there is a newer copy of the person's.
      if (found !== null && isSameClip(found, mine.text)) {
        ports.writeOwnClipboard(before);
        // Until then the next insertion would find our text and take it for theirs.
        await hasArrived(text);
      }
      if (due === mine) due = null;
    });
  }

  return {
    carry: (text, delivery) =>
      inTurn(async () => {
        const { written, result } = await deliver(text, delivery);
        if (hasLeft(result)) {
          giveBackLater();
        } else {
          due = null;
          if (written !== text) ports.writeOwnClipboard({ text });
        }
        return result;
      }),
    press: (sendKeys) =>
      inTurn(async () => {
        await handsFree();
        return sendKeys();
      }),
    leave: (text, write = (own: string) => ports.writeOwnClipboard({ text: own })) =>
      inTurn(async () => {
        due = null;
        write(text);
      }),
    holds: async (text) => isSameClip((await read()) ?? '', text),
  };
}

/** For a window, that is. */
const hasLeft = ({ ok, method }: InputResult) => ok && method !== 'clipboard';
