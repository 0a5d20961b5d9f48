import type { MurvoBridge } from '../../shared/channels';
import type { TraitsProfile } from '../../shared/traits';
import { createAnnouncer } from '../kit/announcer';
import { ask } from '../kit/ask';
import { localDate } from '../kit/day';

/** Always shown in this order. */
export const TRAIT_DOMAINS = ['extraversion', 'agreeableness', 'conscientiousness', 'stability', 'openness'] as const;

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

export type Traits = ReturnType<typeof createTraits>;

/** What the person has told about themselves, and the questions that come next. */
export function createTraits(api: Pick<MurvoBridge, 'traitsProfile'>, uiLang: () => string) {
  let traitsData: TraitsProfile | null = null;
  let quiz: QuizRound | null = null;
  const changed = createAnnouncer('traits');

  return {
    traitsData: () => traitsData,
    quiz: () => quiz,
    onChange: changed.hear,

    /** Gives whether they could be read; what was there stays otherwise. */
    async loadTraits(): Promise<boolean> {
      const answer = await ask(() => api.traitsProfile({ count: 5, localDate: localDate(), lang: uiLang() }));
      if (!answer?.ok) return false;
      traitsData = answer.body;
      changed.tell();
      return true;
    },
    openQuiz() {
      quiz = { items: traitsData?.next ?? [], answers: new Map(), dismissed: new Set(), saved: false };
      changed.tell();
    },
    closeQuiz() {
      quiz = null;
      changed.tell();
    },
  };
}
