import type { Context } from 'hono';
import type { Env } from './context';

const REMEMBERED_MS = 10 * 60_000;

/**
 * A client that lost its connection sends the same recording again, not knowing whether we had taken it.
 * While an answer has not gone out, the same work therefore gives the same answer instead of a second journal entry.
 */
export function createLostAnswers() {
  const answers = new Map<string, Promise<unknown>>();

  return async function answerOnce<T>(c: Context<Env>, key: string, work: () => Promise<T>): Promise<T> {
    const answer = (answers.get(key) as Promise<T> | undefined) ?? work();
    const forget = () => {
      if (answers.get(key) === answer) answers.delete(key);
    };
    answers.set(key, answer);
    setTimeout(forget, REMEMBERED_MS).unref();
    c.env.outgoing.once('finish', forget);
    answer.catch(forget);
    return answer;
  };
}

export type AnswerOnce = ReturnType<typeof createLostAnswers>;
