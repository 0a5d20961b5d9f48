import { quietly } from '../core/background';
import type { InputResult } from '../platform/contract';
import type { OwnSession } from '../platform/own-session';

const SHUT: InputResult = { ok: false, method: 'none', error: 'the screen is locked' };
/** A long text is typed for seconds, and some lockers tell nobody that they have come. */
const LOOK_EVERY_MS = 250;

/**
 * Keys reach whatever has the keyboard. On a locked screen that is the field for the password: the text waits on the
 * clipboard.
 */
export function createKeyGate({ isLocked, looksLocked }: Pick<OwnSession, 'isLocked' | 'looksLocked'>) {
  let isShut = false;
  const look = async () => {
    isShut = await looksLocked();
  };

  return {
    async pass(sendKeys: () => Promise<InputResult>): Promise<InputResult> {
      await look();
      if (isShut) return SHUT;
      const watch = setInterval(quietly, LOOK_EVERY_MS, look);
      return sendKeys().finally(() => clearInterval(watch));
    },
    /** For those whose keys are on the way. */
    isShut: () => isShut || isLocked(),
  };
}
