import type { MurvoBridge } from '../../shared/channels';
import type { Outcome } from '../../shared/channels/define';
import type { TraitAnswers, TraitsProfile } from '../../shared/traits';
import { createAnnouncer } from '../kit/announcer';
import { localDate } from '../kit/day';
import { latest } from '../kit/latest';
import { type Ask, NO_ANSWER } from './asking';
import { type Answer, createWhole } from './whole';

export interface TraitsPorts {
  api: Pick<MurvoBridge, 'traitsProfile' | 'traitsAnswers' | 'traitsDaily'>;
  ask: Ask;
  uiLang(): string;
}

/** The day's questions about the person's style. */
export interface Daily {
  goal: number;
  /** Answered today, and never more than the goal. */
  today: number;
  /** Days in a row on which the goal was reached. */
  streak: number;
}

/** One round of questions, from its opening to its closing. */
export interface QuizRound {
  readonly items: readonly { id: string; text: string }[];
  /** By question, from 1 to 5. */
  readonly answers: Map<string, number>;
  /** Never to be asked again. */
  readonly dismissed: Set<string>;
  /** A round was saved since the quiz was opened. */
  saved: boolean;
}

/** Always shown in this order. */
export const TRAIT_DOMAINS = ['extraversion', 'agreeableness', 'conscientiousness', 'stability', 'openness'] as const;

const profileIn = (answer: Outcome<{ body: TraitsProfile | null }> | null): Answer<TraitsProfile | null> =>
  answer?.ok ? { ok: true, value: answer.body ?? {} } : { ...NO_ANSWER, ...answer };

const newRound = (items: QuizRound['items'] = [], saved = false): QuizRound => ({
  items,
  answers: new Map(),
  dismissed: new Set(),
  saved,
});

/**
 * What the person has told about themselves, and the questions that come next.
 *
 * On arriving at a screen: `loadTraits()`. One question is answered with `answerTrait` and `skipTrait`, five in a row with the quiz,
 * whose round stays as it is until the service has it. The count of the day's questions follows each answer.
 */
export function createTraits({ api, ask, uiLang }: TraitsPorts) {
  /** The language of the newest request; empty before the first. */
  let askedIn = '';
  const here = () => {
    askedIn = uiLang();
    return { count: 5, localDate: localDate(), lang: askedIn };
  };
  const profile = createWhole<TraitsProfile | null>('traits', null, async () =>
    profileIn(await ask(() => api.traitsProfile(here()))),
  );
  const dailyChanged = createAnnouncer("the day's questions");
  const turn = latest();
  let daily: Daily | null = null;
  let quiz: QuizRound | null = null;
  const next = () => profile.value()?.next ?? [];
  const quizChanged = createAnnouncer('quiz');

  async function refreshDaily(): Promise<void> {
    const isNewest = turn();
    const { goal, today, streak } = (await ask(() => api.traitsDaily(), null)) ?? {};
    if (!isNewest()) return;
    const isTold = Number.isFinite(goal) && Number.isFinite(today);
    const done = Math.max(0, Math.min(Number(today), Number(goal)));
    daily = isTold ? { goal: Number(goal), today: done, streak: Number.isFinite(streak) ? Number(streak) : 0 } : null;
    dailyChanged.tell();
  }

  async function save(round: Pick<TraitAnswers, 'answers' | 'postponed' | 'dismissed'>) {
    const answer = await profile.change({
      send: async () => profileIn(await ask(() => api.traitsAnswers({ ...round, ...here() }))),
    });
    if (answer.ok) refreshDaily();
    return answer;
  }

  return {
    traitsData: profile.value,
    hasFailed: profile.hasFailed,
    onChange: profile.onChange,
    loadTraits: profile.load,
    /** The questions are in the window's language. */
    async followLanguage(): Promise<void> {
      if (!askedIn || askedIn === uiLang()) return;
      await profile.load();
      // That read may have been out already.
      if (askedIn !== uiLang()) await profile.load();
    },

    /** Null while nobody has told of them: silence is better than a wrong reminder. */
    daily: () => daily,
    onDaily: dailyChanged.hear,
    refreshDaily,

    answerTrait: (id: string, value: number) =>
      save({
        answers: { [id]: value },
        postponed: next().flatMap((question) => (question.id === id ? [] : question.id)),
        dismissed: [],
      }),
    skipTrait: (id: string) => save({ answers: {}, postponed: next().map((question) => question.id), dismissed: [id] }),

    quiz: () => quiz,
    onQuiz: quizChanged.hear,
    openQuiz() {
      quiz = newRound(next());
      quizChanged.tell();
    },
    closeQuiz() {
      quiz = null;
      quizChanged.tell();
    },
    answerQuiz(id: string, value: number) {
      quiz?.answers.set(id, value);
      quiz?.dismissed.delete(id);
      quizChanged.tell();
    },
    /** A second press takes it back. */
    dismissQuestion(id: string) {
      if (!quiz?.dismissed.delete(id)) quiz?.dismissed.add(id);
      quiz?.answers.delete(id);
      quizChanged.tell();
    },
    /** The next questions take the place of the saved ones. */
    async saveQuizRound(): Promise<Answer<TraitsProfile | null>> {
      const round = quiz;
      if (!round) return NO_ANSWER;
      const { answers, dismissed, items } = round;
      const answer = await save({
        answers: Object.fromEntries(answers),
        postponed: items.flatMap(({ id }) => (answers.has(id) || dismissed.has(id) ? [] : id)),
        dismissed: [...dismissed],
      });
      if (answer.ok && quiz === round) {
        quiz = newRound(next(), true);
        quizChanged.tell();
      }
      return answer;
    },
  };
}
