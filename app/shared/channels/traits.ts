import type {
  Duel,
  DuelTally,
  QuizCard,
  QuizPick,
  TraitAnswers,
  TraitsDailyCount,
  TraitsProfile,
  TraitsRequest,
  VoiceCard,
} from '../traits';
import { answers, type Outcome, request } from './define';

const profile = answers<Outcome<{ body: TraitsProfile | null }>>();
/** `soft`: it could not be read, which is no reason to bother anybody. */
export interface Soft {
  soft?: true;
}

export const traitsMethods = {
  traitsProfile: request('traits-profile', (opts?: TraitsRequest): TraitsRequest => opts ?? {}, profile),
  traitsAnswers: request('traits-answers', (payload?: TraitAnswers): TraitAnswers => payload ?? {}, profile),
  traitsDaily: request('traits-daily', () => undefined, answers<TraitsDailyCount | null>()),
  personaGet: request(
    'persona-get',
    () => undefined,
    answers<Outcome<{ persona: VoiceCard | null; duel: DuelTally | null } & Soft>>(),
  ),
  personaSave: request('persona-save', (card: VoiceCard) => card, answers<Outcome<{ persona: VoiceCard | null }>>()),
  personaDelete: request('persona-delete', () => undefined, answers<Outcome>()),
  personaQuiz: request('persona-quiz', (lang?: string) => ({ lang }), answers<Outcome<{ cards: QuizCard[] }>>()),
  /** `exists`: a card was made meanwhile, on another device. */
  personaQuizSubmit: request(
    'persona-quiz-submit',
    (picks: QuizPick[]) => ({ picks }),
    answers<Outcome<{ persona: VoiceCard | null }, { exists: true }>>(),
  ),
  personaDuel: request('persona-duel', () => undefined, answers<Outcome<{ duel: Duel | null } & Soft>>()),
  /** `gone`: the pair is no longer open. */
  personaDuelPick: request(
    'persona-duel-pick',
    (id: string, choice: 'a' | 'b' | 'skip') => ({ id, choice }),
    answers<Outcome<{ pickedPersona: boolean | null; gone?: true }>>(),
  ),
};
