import type { MurvoBridge } from '../../../shared/channels';
import type { QuizCard, QuizOption } from '../../../shared/traits';
import { ask } from '../../kit/ask';
import { latest } from '../../kit/latest';

export interface QuizPorts {
  api: Pick<MurvoBridge, 'personaGet' | 'personaQuiz' | 'personaQuizSubmit'>;
  lang(): string;
  changed(): void;
}

type Given = QuizOption & { axis: string };

/** A picked answer is seen first, then its page leaves. */
const SEEN_MS = 380;
const LEAVES_MS = 340;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** A few questions about how the person writes. Their answers become the first voice card of the account. */
export function createQuiz({ api, lang, changed }: QuizPorts) {
  /** The name of the card that the account already has; null while it has none. */
  let cardName: string | null = null;
  let wasAsked = false;
  let cards: readonly QuizCard[] = [];
  let cardsLanguage = '';
  let at = 0;
  let picks: Given[] = [];
  let phase: 'loading' | 'asking' | 'leaving' | 'sending' | 'sent' = 'loading';
  let isRefused = false;
  const turn = latest();

  const isFinished = () => cardName !== null || phase === 'sent';

  function set(next: typeof phase) {
    phase = next;
    changed();
  }

  async function load() {
    if (!wasAsked) {
      const answer = await ask(() => api.personaGet());
      wasAsked = answer?.ok === true;
      if (answer?.ok && answer.persona) cardName = answer.persona.archetype ?? '';
    }
    // Nothing is answered yet, and the window speaks another language now.
    const isForeign = cardsLanguage !== lang() && picks.length === 0;
    if (cardName !== null || (cards.length > 0 && !isForeign)) return;
    const language = lang();
    const answer = await ask(() => api.personaQuiz(language));
    cards = answer?.ok ? answer.cards : [];
    cardsLanguage = language;
    at = 0;
    picks = [];
  }

  async function send() {
    set('sending');
    const answer = await ask(() => api.personaQuizSubmit(picks.map(({ axis, value }) => ({ axis, value }))));
    // Another device may have made the card first.
    if (answer?.ok || answer?.exists) return set('sent');
    isRefused = true;
    picks.pop();
    set('asking');
  }

  return {
    cards: () => cards,
    at: () => at,
    phase: () => phase,
    picked: () => picks[at]?.value ?? null,
    cardName: () => cardName,
    isFinished,
    /** The answers were not taken; the last one has to be given again. */
    isRefused: () => isRefused,
    /** What the person is known by: the card's name, else what they answered. */
    labels: () => (cardName === null ? picks.map(({ label }) => label) : [cardName].filter(Boolean)),

    async enter() {
      if (phase !== 'loading' && phase !== 'asking') return;
      const isCurrent = turn();
      set('loading');
      await load();
      if (isCurrent()) set('asking');
    },

    async pick({ label, value }: QuizOption) {
      const card = cards[at];
      if (!card || phase !== 'asking') return;
      const isCurrent = turn();
      picks[at] = { axis: card.axis, label, value };
      isRefused = false;
      changed();
      await pause(SEEN_MS);
      // Another answer may have been picked instead, or the person went back.
      if (!isCurrent()) return;
      set('leaving');
      await pause(LEAVES_MS);
      if (at + 1 >= cards.length) return send();
      at += 1;
      set('asking');
    },

    /** False when there is no earlier question. */
    back(): boolean {
      if (phase === 'leaving' || phase === 'sending') return true;
      if (at === 0 || isFinished() || phase !== 'asking') return false;
      turn();
      at -= 1;
      picks = picks.slice(0, at);
      isRefused = false;
      changed();
      return true;
    },
  };
}
