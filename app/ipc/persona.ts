import { isRecord } from '../core/records';
import { statusOf } from '../service/answers';
import type { ApiClient } from '../service/api-client';
import type { RequestHandlers } from '../shared/channels';
import type { DuelTally, QuizCard, VoiceCard } from '../shared/traits';
import type { AccountRequest } from './account-request';
import { text } from './clean';

export interface PersonaPorts {
  accountRequest: AccountRequest;
  apiClient: ApiClient;
}

type PersonaChannels =
  | 'persona-get'
  | 'persona-save'
  | 'persona-delete'
  | 'persona-quiz'
  | 'persona-quiz-submit'
  | 'persona-duel'
  | 'persona-duel-pick';

const cardOf = (answer: unknown): VoiceCard | null => (isRecord(answer) ? answer : null);

/** The card of the person's manner of writing, the quiz that makes it and the daily pick that tries it. */
export function personaHandlers({ accountRequest, apiClient }: PersonaPorts): Pick<RequestHandlers, PersonaChannels> {
  return {
    // To the screen, a card that can't be read is one that has not been made yet.
    'persona-get': () =>
      accountRequest(
        async (base, token) => {
          const { persona, duel } = cardOf(await apiClient.persona(base, token)) ?? {};
          return { ok: true, persona: cardOf(persona), duel: isTally(duel) ? duel : null };
        },
        { refused: () => ({ ok: true, persona: null, duel: null, soft: true }) },
      ),
    'persona-save': (card) =>
      accountRequest(async (base, token) => {
        const saved = await apiClient.personaSave(base, token, isRecord(card) ? card : {});
        return { ok: true, persona: cardOf(saved) };
      }),
    'persona-delete': () =>
      accountRequest(async (base, token) => {
        await apiClient.personaDelete(base, token);
        return { ok: true };
      }),

    'persona-quiz': ({ lang }) =>
      accountRequest(async (base, token) => {
        const answer = await apiClient.personaQuiz(base, token, text(lang));
        const cards: QuizCard[] = isRecord(answer) && Array.isArray(answer.cards) ? answer.cards : [];
        return { ok: true, cards };
      }),
    'persona-quiz-submit': ({ picks }) =>
      accountRequest<{ ok: true; persona: VoiceCard | null } | { ok: false; exists: true }>(
        async (base, token) => {
          const made = await apiClient.personaQuizSubmit(base, token, Array.isArray(picks) ? picks : []);
          return { ok: true, persona: cardOf(made) };
        },
        { refused: (failure) => (statusOf(failure) === 409 ? { ok: false, exists: true } : undefined) },
      ),

    'persona-duel': () =>
      accountRequest(
        async (base, token) => {
          const { duel_id: id, a, b } = cardOf(await apiClient.personaDuel(base, token)) ?? {};
          const isPair = id && typeof a === 'string' && typeof b === 'string';
          return { ok: true, duel: isPair ? { id: text(id), a, b } : null };
        },
        { refused: () => ({ ok: true, duel: null, soft: true }) },
      ),
    'persona-duel-pick': (asked) =>
      accountRequest<{ ok: true; pickedPersona: boolean | null; gone?: true } | { ok: false; status: number }>(
        async (base, token) => {
          const id = text(asked.id || '');
          const choice = ['a', 'b', 'skip'].find((known) => known === asked.choice);
          if (!id || !choice) return { ok: false, status: 400 };
          const answer = await apiClient.personaDuelPick(base, token, id, choice);
          const picked = isRecord(answer) ? answer.picked_persona : null;
          return { ok: true, pickedPersona: typeof picked === 'boolean' ? picked : null };
        },
        {
          refused: (failure) =>
            [404, 409].includes(statusOf(failure)) ? { ok: true, pickedPersona: null, gone: true } : undefined,
        },
      ),
  };
}

const isTally = (value: unknown): value is DuelTally =>
  isRecord(value) && typeof value.answered === 'number' && typeof value.wins === 'number';
