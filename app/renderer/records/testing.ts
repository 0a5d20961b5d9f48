import { vi } from 'vitest';
import type { KeptHerePorts } from './kept-here';

/** A method of the bridge whose answers the test gives, in the order it likes. */
export function answeredLater<Reply>() {
  const answers: ((reply: Reply) => void)[] = [];
  const method = vi.fn((..._asked: never[]) => new Promise<Reply>((resolve) => answers.push(resolve)));
  return {
    method,
    /** Resolves when whoever asked has heard it. */
    async answer(question: number, reply: Reply) {
      const resolve = answers[question];
      if (!resolve) throw new Error(`nobody has asked ${question + 1} times yet`);
      resolve(reply);
      await settled();
    },
  };
}

/** Nothing outlasts the test. */
export const keptNowhere: KeptHerePorts = { email: () => '', storage: { getItem: () => null, setItem() {} } };

export const settled = () => new Promise((resolve) => setTimeout(resolve));

/** A store's ports hold only what the test needs; anything else that is asked fails it. */
export const bridge = <Api>(methods: object) => methods as Api;

export const REFUSED = { ok: false, status: 500, message: 'no' } as const;
