import { type Answer, answers, type Options, request } from './define';

export const traitsMethods = {
  traitsProfile: request('traits-profile', (opts?: Options) => opts ?? {}, answers<Answer>()),
  traitsAnswers: request('traits-answers', (payload?: unknown) => payload ?? {}, answers<Answer>()),
  traitsDaily: request('traits-daily', () => undefined, answers<Answer>()),
  personaGet: request('persona-get', () => undefined, answers<Answer>()),
  personaSave: request('persona-save', (card: unknown) => card, answers<Answer>()),
  personaDelete: request('persona-delete', () => undefined, answers<Answer>()),
  personaQuiz: request('persona-quiz', (lang: string) => ({ lang }), answers<Answer>()),
  personaQuizSubmit: request('persona-quiz-submit', (picks: unknown) => ({ picks }), answers<Answer>()),
  personaDuel: request('persona-duel', () => undefined, answers<Answer>()),
  personaDuelPick: request('persona-duel-pick', (id: string, choice: string) => ({ id, choice }), answers<Answer>()),
};
