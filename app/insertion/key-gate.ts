import type { InputResult } from '../platform/contract';
import type { OwnSession } from '../platform/own-session';

const SHUT: InputResult = { ok: false, method: 'none', error: 'the screen is locked' };

/**
 * Keys reach whatever has the keyboard. On a locked screen that is the field for the password: the text waits on the
 * clipboard.
 */
export const createKeyGate =
  ({ looksLocked }: Pick<OwnSession, 'looksLocked'>) =>
  async (sendKeys: () => Promise<InputResult>): Promise<InputResult> =>
    (await looksLocked()) ? SHUT : sendKeys();
