import type { InputResult } from '../platform/contract';
import type { OwnSession } from '../platform/own-session';

export interface KeyGatePorts {
  ownSession: Pick<OwnSession, 'looksLocked' | 'isActive'>;
  sessionType(): string;
}

const SHUT: InputResult = { ok: false, method: 'none', error: 'the screen is locked' };

/**
 * Keys reach whatever has the keyboard. On a locked screen that is the field for the password: the text waits on the
 * clipboard.
 */
export function createKeyGate({ ownSession, sessionType }: KeyGatePorts) {
  /** X has a keyboard for each session. On Wayland ours is the computer's own. */
  const isElsewhere = () => sessionType() === 'wayland' && !ownSession.isActive();

  return async (sendKeys: () => Promise<InputResult>): Promise<InputResult> => {
    const isShut = isElsewhere() || (await ownSession.looksLocked());
    return isShut ? SHUT : sendKeys();
  };
}
