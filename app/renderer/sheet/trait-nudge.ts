/*
 * Offers a card that leads to the day's questions. Each report of the engine's state may refresh
 * the daily numbers, their arrival redraws the window, and `due` then decides whether the card is
 * shown.
 */
import { html, nothing } from 'lit-html';
import { localDate } from '../kit/day';
import { fillText } from '../kit/i18n';
import type { Daily } from '../records/traits';
import { icon, type Sheet } from './sheet';

/** Invites the person to the day's questions until those are answered, or for today no more. */
export function createTraitNudge({ engine, text, redraw }: Sheet, leave: () => void) {
  const { account, records } = engine;
  const { traits } = records;

  // Needs an account, and no dismissal stored under today's local date; the next day the stored
  // date no longer matches.
  const isWelcome = () =>
    Boolean(account.state()?.account) && account.settings().traitNudgeDismissedDay !== localDate();

  // With a goal of 5, 3 answers are due and 5 are not; a goal of 0 is never due.
  function due(): Daily | null {
    const daily = traits.daily();
    return daily && daily.today < daily.goal && isWelcome() ? daily : null;
  }

  // Accepting the invitation dismisses it too, just like the close button.
  function answer() {
    account.dismissTraitNudge();
    leave();
    engine.showPanel('you');
  }

  // While the card is unwelcome, no numbers are asked for.
  engine.onState(() => void (isWelcome() && traits.refreshDaily()));
  traits.onDaily(redraw);

  const card = ({ today, goal, streak }: Daily) => html`
    <div class="nudge">
      <button id="nudge-traits" class="opt" @click=${answer}>
        <span class="grow">
          <b>${text('traitNudgeTitle')}</b>
          <small>${text('traitNudgeText')}</small>
          <small id="nudge-today">${fillText(text('traitsToday'), today, goal)}</small>
          <progress class="prog" max=${goal} value=${today} aria-hidden="true"></progress>
          <small class=${streak > 0 ? 'is-rising' : ''}>${streak > 0 ? fillText(text('traitsStreak'), streak) : text('traitsStreakStart')}</small>
          <span class="link">${text('traitNudgeCta')}</span>
        </span>
      </button>
      <button id="nudge-close" class="round is-sm" title=${text('close')} aria-label=${text('close')} @click=${account.dismissTraitNudge}>${icon('x')}</button>
    </div>`;

  return {
    isDue: () => due() !== null,
    view() {
      const daily = due();
      return daily ? card(daily) : nothing;
    },
  };
}
