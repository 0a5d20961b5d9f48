import type { MurvoBridge } from '../../shared/channels';
import type { Duel, DuelTally, QuizCard, QuizOption, QuizPick, VoiceCard } from '../../shared/traits';
import { createAnnouncer } from '../kit/announcer';
import { type Ask, NO_ANSWER } from './asking';
import { type Answer, createWhole } from './whole';

export interface PersonaPorts {
  api: Pick<
    MurvoBridge,
    | 'personaGet'
    | 'personaSave'
    | 'personaDelete'
    | 'personaQuiz'
    | 'personaQuizSubmit'
    | 'personaDuel'
    | 'personaDuelPick'
  >;
  ask: Ask;
  uiLang(): string;
}

export interface KeptCard {
  persona: VoiceCard | null;
  /** The blind picks so far. */
  duel: DuelTally | null;
}

/** The questions that make the first card. */
export interface PersonaQuiz {
  readonly cards: readonly QuizCard[];
  /** Of the question on view; past the last one while the picks are on their way. */
  readonly index: number;
  readonly picks: readonly QuizPick[];
}

/** Two versions of one of the day's texts, one of them written with the card. */
export interface BlindPair extends Duel {
  pick: 'a' | 'b' | null;
  /** Whether it was the card's; null until the service has said. */
  isOwn: boolean | null;
}

/** "exists": another device was faster, and its card is shown. */
export type QuizOutcome = 'next' | 'made' | 'exists' | 'failed' | 'ignored';

const MIDDLE = 3;

/** The mild answer stands between the two clear ones. */
export function answersOf({ a, b, c }: QuizCard): QuizOption[] {
  return [a, c, b].flatMap((option) =>
    option?.label ? [{ label: option.label, value: Number(option.value) || MIDDLE }] : [],
  );
}

/**
 * The card of the person's manner of writing, the questions that make it and the daily pick that tries it.
 *
 * On arriving at a screen: `loadPersona()`, `loadPair()`, and `offerQuiz()` when there is no card. A change shows at once and goes
 * out with the whole card, so that fields nobody here knows stay as they are.
 */
export function createPersona({ api, ask, uiLang }: PersonaPorts) {
  const changed = createAnnouncer('quiz and pair of the voice card');
  let quiz: PersonaQuiz | null = null;
  let pair: BlindPair | null = null;

  const kept = createWhole<KeptCard>(
    'voice card',
    { persona: null, duel: null },
    async (): Promise<Answer<KeptCard>> => {
      const answer = await ask(() => api.personaGet());
      // A card that could not be read is not one that was deleted.
      if (!answer?.ok || answer.soft) return { ...NO_ANSWER, ...(answer?.ok ? null : answer) };
      return { ok: true, value: { persona: answer.persona, duel: answer.duel } };
    },
  );
  const persona = () => kept.value().persona;

  function setQuiz(next: PersonaQuiz | null) {
    quiz = next;
    changed.tell();
  }
  function setPair(next: BlindPair | null) {
    pair = next;
    changed.tell();
  }

  async function readQuiz(): Promise<readonly QuizCard[]> {
    const answer = await ask(() => api.personaQuiz(uiLang()));
    return answer?.ok ? answer.cards : [];
  }
  async function startPersonaQuiz(): Promise<boolean> {
    const cards = await readQuiz();
    if (persona() || quiz) return true;
    if (cards.length > 0) setQuiz({ cards, index: 0, picks: [] });
    return cards.length > 0;
  }

  async function submitPersonaQuiz({ cards, picks }: PersonaQuiz): Promise<QuizOutcome> {
    let exists = false;
    const answer = await kept.change({
      async send(): Promise<Answer<KeptCard>> {
        const made = await ask(() => api.personaQuizSubmit([...picks]));
        exists = made?.ok === false && made.exists === true;
        return made?.ok ? { ok: true, value: { persona: made.persona, duel: null } } : { ...NO_ANSWER, ...made };
      },
    });
    if (answer.ok || exists) {
      setQuiz(null);
      if (exists) await kept.load();
      return exists ? 'exists' : 'made';
    }
    const last = cards.at(-1);
    setQuiz({ cards, index: cards.length - 1, picks: picks.filter(({ axis }) => axis !== last?.axis) });
    return 'failed';
  }

  return {
    persona,
    /** The blind picks so far; null while there are none. */
    duel: () => kept.value().duel,
    /** False: whether there is a card has not been told yet. */
    isKnown: kept.isKnown,
    isLoading: kept.isLoading,
    onChange(run: () => void) {
      const ends = [kept.onChange(run), changed.hear(run)];
      return () => {
        for (const end of ends) end();
      };
    },
    loadPersona: kept.load,

    /** `change` gets the card as it is and gives it back as it shall be. */
    savePersona: (change: (card: VoiceCard) => VoiceCard) =>
      kept.change({
        overwrites: true,
        apply: (before) => (before.persona ? { ...before, persona: change(before.persona) } : before),
        async send(next) {
          const saved = await ask(() => api.personaSave(next.persona ?? {}));
          if (!saved?.ok) return { ...NO_ANSWER, ...saved };
          return { ok: true, value: { ...next, persona: saved.persona ?? next.persona } };
        },
      }),
    /** It stays until the service has forgotten it. */
    deletePersona: () =>
      kept.change({
        async send() {
          const gone = await ask(() => api.personaDelete());
          return gone?.ok ? { ok: true, value: { persona: null, duel: null } } : { ...NO_ANSWER, ...gone };
        },
      }),

    quiz: () => quiz,
    /** The last one stays while the picks are on their way. */
    quizCard: () => quiz?.cards[Math.min(quiz.index, quiz.cards.length - 1)],
    startPersonaQuiz,
    /** The same questions in the window's new language. */
    async followLanguage(): Promise<void> {
      const cards = quiz ? await readQuiz() : [];
      if (quiz && cards.length === quiz.cards.length) setQuiz({ ...quiz, cards });
    },
    /** Only where the service truly has no card. */
    async offerQuiz(): Promise<void> {
      if (kept.isKnown() && !kept.hasFailed() && !persona() && !quiz) await startPersonaQuiz();
    },
    /** Null skips the question. After the last one the picks go out. */
    async pickPersonaQuiz(value: number | null): Promise<QuizOutcome> {
      const card = quiz?.cards[quiz.index];
      if (!quiz || !card) return 'ignored';
      const picks = value === null ? quiz.picks : [...quiz.picks, { axis: card.axis, value }];
      const next = { ...quiz, index: quiz.index + 1, picks };
      setQuiz(next);
      return next.index < next.cards.length ? 'next' : submitPersonaQuiz(next);
    },

    pair: () => pair,
    /** Once a side was picked, the pair stays with its verdict. */
    async loadPair(): Promise<void> {
      if (pair?.pick) return;
      const answer = await ask(() => api.personaDuel());
      // What somebody reads stays when the service can't be reached.
      if (!answer?.ok || answer.soft || pair?.pick) return;
      setPair(answer.duel && { ...answer.duel, pick: null, isOwn: null });
    },
    /** Gives false when the pick could not be saved; the sides can be pressed again then. */
    async pickPair(pick: 'a' | 'b'): Promise<boolean> {
      if (!pair || pair.pick) return true;
      const picked = { ...pair, pick };
      setPair(picked);
      const answer = await ask(() => api.personaDuelPick(picked.id, pick));
      if (!answer?.ok) setPair({ ...picked, pick: null });
      else if (answer.gone) setPair(null);
      else {
        setPair({ ...picked, isOwn: answer.pickedPersona === true });
        // Picks against the card can make the service take it back.
        await kept.load();
      }
      return answer?.ok === true;
    },
  };
}
