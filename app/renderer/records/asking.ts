import type { Refusal } from '../../shared/channels/define';
import { ask } from '../kit/ask';

/** Gives null for no answer, and never fails. */
export type Ask = typeof ask;

export const NO_ANSWER: Refusal = { ok: false, status: 0 };

/** Asks in the name of the account. What is still out when the account is left counts as unanswered from then on. */
export function createAsking() {
  const waiting = new Set<() => void>();
  return {
    ask: <Reply>(call: () => Promise<Reply>) =>
      new Promise<Reply | null>((resolve) => {
        const giveUp = () => end(null);
        function end(reply: Reply | null) {
          waiting.delete(giveUp);
          resolve(reply);
        }
        waiting.add(giveUp);
        ask(call).then(end);
      }),
    accountLeft() {
      for (const giveUp of [...waiting]) giveUp();
    },
  };
}
