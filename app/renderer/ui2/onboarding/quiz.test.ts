/*
 * Checks the quiz and the order of its answers against a fake api and fake timers. Replies are
 * read from the world object at the moment of each call, so a test can change the answer or the
 * language halfway. Calls are collected in asked, method name first, to check what was sent and
 * how often.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { QuizCard } from '../../../shared/traits';
import { answersOf } from '../../records/persona';
import { createQuiz, type QuizPorts } from './quiz';

const option = (label: string, value = 1) => ({ label, value });
const card = (axis: string): QuizCard => ({ axis, question: `${axis}?`, a: option('yes', 5), b: option('no', 2) });

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function start(answers: Record<string, unknown> = {}) {
  const world: Record<string, unknown> = {
    lang: 'en',
    personaGet: { ok: true, persona: null },
    personaQuiz: { ok: true, cards: [card('warmth'), card('humor')] },
    ...answers,
  };
  const asked: unknown[][] = [];
  const api = Object.fromEntries(
    ['personaGet', 'personaQuiz', 'personaQuizSubmit'].map((method) => [
      method,
      async (...args: unknown[]) => {
        asked.push([method, ...args]);
        return world[method];
      },
    ]),
  ) as QuizPorts['api'];
  const quiz = createQuiz({ api, lang: () => String(world.lang), changed: () => {} });
  async function pick(label: string) {
    const answer = answersOf(quiz.cards()[quiz.at()] as QuizCard).find((one) => one.label === label);
    if (answer) quiz.pick(answer);
    // 720 ms is the 380 an answer is seen plus the 340 its page takes to leave, so afterwards the
    // next question stands or the answers are sent.
    await vi.advanceTimersByTimeAsync(720);
  }
  return { world, quiz, asked, pick };
}

it('puts the mild answer in the middle, and takes an answer without a value as one', () => {
  // The third option goes between the other two, its value 0 is read as 3, and the one with an
  // empty label is dropped.
  const mild = { ...card('warmth'), c: option('maybe', 0), b: option('') };
  expect(answersOf(mild)).toEqual([
    { label: 'yes', value: 5 },
    { label: 'maybe', value: 3 },
  ]);
});

it('asks nobody whose card is there already', async () => {
  const { quiz, asked } = start({ personaGet: { ok: true, persona: { archetype: 'Clear' } } });
  await quiz.enter();
  // The single call is personaGet: with a card there, no questions are fetched.
  expect([quiz.isFinished(), quiz.labels(), asked.length]).toEqual([true, ['Clear'], 1]);
});

it('sends the answers once, after the last question', async () => {
  const { quiz, asked, pick } = start({ personaQuizSubmit: { ok: true } });
  await quiz.enter();
  await pick('yes');
  // Going back drops the first answer, so "no" with value 2 replaces it.
  quiz.back();
  await pick('no');
  await pick('yes');
  // One pick too many: the quiz is already sent, so it changes nothing and the calls stay at
  // three.
  await pick('yes');
  expect(asked.at(-1)).toEqual([
    'personaQuizSubmit',
    [
      { axis: 'warmth', value: 2 },
      { axis: 'humor', value: 5 },
    ],
  ]);
  expect([quiz.isFinished(), quiz.labels(), asked.length]).toEqual([true, ['no', 'yes'], 3]);
});

it('lets an answer be replaced while it is still to be seen', async () => {
  const { quiz, pick } = start();
  await quiz.enter();
  quiz.pick({ label: 'yes', value: 5 });
  // 300 ms is still within the 380, so the second pick overtakes the first. Only one of them moves
  // on, and the position is 1, not 2.
  await vi.advanceTimersByTimeAsync(300);
  await pick('no');
  expect([quiz.at(), quiz.labels()]).toEqual([1, ['no']]);
});

it('returns to the last question when the answers were not taken', async () => {
  const { world, quiz, pick } = start({ personaQuizSubmit: { ok: false } });
  await quiz.enter();
  await pick('yes');
  await pick('no');
  // The last answer is taken away while the first stays, so the person repeats only question 2.
  expect([quiz.isFinished(), quiz.isRefused(), quiz.at(), quiz.picked()]).toEqual([false, true, 1, null]);
  // A card that exists already ends the quiz just as a successful sending does.
  world.personaQuizSubmit = { ok: false, exists: true };
  await pick('yes');
  expect([quiz.isFinished(), quiz.isRefused()]).toEqual([true, false]);
});

it('asks for questions that did not come again, and in the language of the window', async () => {
  const { world, quiz, asked } = start({ personaQuiz: null });
  await quiz.enter();
  expect([quiz.cards(), quiz.phase()]).toEqual([[], 'asking']);
  world.personaQuiz = { ok: true, cards: [card('warmth')] };
  await quiz.enter();
  world.lang = 'de';
  await quiz.enter();
  await quiz.enter();
  // The failed load is repeated in English, the change to German loads once more, and the last
  // enter adds no call. The account is asked only once, since its first answer was good.
  expect(asked.map(([method, language]) => language ?? method)).toEqual(['personaGet', 'en', 'en', 'de']);
});
