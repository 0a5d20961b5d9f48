import type { Refusal } from '../../shared/channels/define';
import { ask } from '../kit/ask';

/** Never fails: null is no answer. What comes without an `ok` can't be refused either, and says so. */
export interface Ask {
  <Reply extends { ok: boolean }>(call: () => Promise<Reply>): Promise<Reply | null>;
  <Reply>(call: () => Promise<Reply>, refused: null): Promise<Reply | null>;
}

export const NO_ANSWER: Refusal = { ok: false, status: 0 };
const SIGNED_OUT: Refusal = { ok: false, status: 401 };

/** Asks in the name of the account. What is still out when the account is left counts as refused from then on. */
export function createAsking() {
  const waiting = new Set<() => void>();
  const askInTheirName = (call: () => Promise<unknown>, refused: unknown = SIGNED_OUT) =>
    new Promise<unknown>((resolve) => {
      const giveUp = () => end(refused);
      function end(reply: unknown) {
        waiting.delete(giveUp);
        resolve(reply);
      }
      waiting.add(giveUp);
      ask(call).then(end);
    });
  return {
    ask: askInTheirName as Ask,
    accountLeft() {
      for (const giveUp of [...waiting]) giveUp();
    },
  };
}
