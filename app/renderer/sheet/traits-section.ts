/*
 * Draws the person's trait profile and, over the window, the quiz that adds to it. Profile,
 * current round and answers belong to `engine.records.traits`; only the open domain and the
 * running save are kept here. The handlers for answering, dismissing and closing just call that
 * store, and its `onChange` and `onQuiz` hooks bring the redraw, while changes to the two local
 * values call `redraw` themselves. `view` and `quizView` are separate, so the quiz can be placed
 * outside the card.
 */
import { html } from 'lit-html';
import type { TraitsProfile } from '../../shared/traits';
import { fillText } from '../kit/i18n';
import { reasonOf } from '../kit/reason';
import { type QuizRound, TRAIT_DOMAINS } from '../records/traits';
import { icon, type Sheet, when } from './sheet';
import { traitBar } from './trait-bar';

const SCALE = [1, 2, 3, 4, 5];
/** Answers that a facet needs for its score. */
const FACET_ANSWERS = 10;

type Facets = NonNullable<TraitsProfile['facets']>;

/** What the person has told about themselves, and the questions that come next. */
export function createTraitsSection({ engine, text, redraw, afterDrawing }: Sheet) {
  const { traits } = engine.records;
  // A single name, so at most one domain is unfolded; empty means none.
  let openDomain = '';
  let isSaving = false;

  // The sheet is in the page only after the drawing, and its `tabindex="-1"` lets a script focus
  // it. If no quiz is drawn, nothing happens.
  const focusQuiz = () => afterDrawing(() => document.querySelector<HTMLElement>('#quiz')?.focus());

  function openQuiz() {
    traits.openQuiz();
    focusQuiz();
  }

  async function saveRound() {
    // Disables the save button until the answer is there, so a round is not sent twice.
    isSaving = true;
    redraw();
    const answer = await traits.saveQuizRound();
    isSaving = false;
    redraw();
    // After a successful save the focus returns to the sheet, ready for what it shows next. A 401
    // gets no notice from here; other failures show their reason or the general text.
    if (answer.ok) focusQuiz();
    else if (answer.status !== 401) engine.showNotice(reasonOf(answer, text('traitsQuizSaveFailed')), true);
  }

  // A score of 3.14 reads "3.1"; without a score, 4 answers read "4/10", the count so far against
  // `FACET_ANSWERS`. A facet without a label shows its key.
  const facetsView = (facets: Facets) => html`
    <div class="facets">
      ${facets.map(
        ({ key, label, score, ci, n = 0 }) => html`
          <p class="line-of"><span class="grow">${label ?? key}</span><span class="num">${score?.toFixed(1) ?? `${n}/${FACET_ANSWERS}`}</span></p>
          ${traitBar(score, ci)}`,
      )}
    </div>`;

  // Takes the profile first and returns the function that `TRAIT_DOMAINS.map` calls for each
  // domain.
  const domainView = (profile: TraitsProfile) => (domain: string) => {
    // A domain that the profile lacks yields no score, so the row stays, with the "not yet" text
    // and an empty bar.
    const { score, ci } = profile.traits?.[domain] ?? {};
    const facets = profile.facets?.filter((facet) => facet.domain === domain) ?? [];
    // The facets are checked as well, so a remembered domain does not count as open once it has
    // none.
    const isOpen = openDomain === domain && facets.length > 0;
    const head = html`
      <span class="grow">${profile.labels?.[domain] ?? domain}</span>
      ${when(facets.length > 0, () => icon('down'))}
      <span class=${score ? 'num' : 'dim'}>${score?.toFixed(1) ?? text('traitsNotYet')}</span>`;
    const unfold = () => {
      // Opening one domain replaces the name of the other and thereby folds it.
      openDomain = isOpen ? '' : domain;
      redraw();
    };
    // Without facets the head is a plain paragraph, so that nobody meets a button with nothing to
    // unfold.
    return html`
      ${
        facets.length > 0
          ? html`<button class="line-of trait-head" data-domain=${domain} aria-expanded=${isOpen} @click=${unfold}>${head}</button>`
          : html`<p class="line-of trait-head">${head}</p>`
      }
      ${traitBar(score, ci)} ${when(isOpen, () => facetsView(facets))}`;
  };

  // The tick needs a goal above zero; otherwise 0 of 0 would count as reached.
  const dailyView = ({ streak = 0, today = 0, goal = 0 }: NonNullable<TraitsProfile['daily']>) => html`
    <p class="line-of">
      <span class=${streak > 0 ? '' : 'is-out'} aria-hidden="true">🔥</span>
      <span class="grow">${streak > 0 ? fillText(text('traitsStreak'), streak) : text('traitsStreakStart')}</span>
      <span>${fillText(text('traitsToday'), today, goal)}${goal > 0 && today >= goal ? ' ✓' : ''}</span>
    </p>`;

  function progress({ answered = 0, total = 0, confidence = 0 }: NonNullable<TraitsProfile['progress']>) {
    // `confidence` is a fraction: 0.456 is shown as 46.
    return fillText(text('traitsProgress'), answered, total, Math.round(confidence * 100));
  }

  function view() {
    // Stays empty until a profile is there. The status line then tells a failed load from one
    // still under way, and the failure goes first, even if a profile is at hand.
    const profile = traits.traitsData();
    return html`
      <section class="card traits">
        <h2 class="cap">${text('traitsHeader')}</h2>
        ${when(profile?.daily, () => dailyView(profile?.daily ?? {}))}
        ${when(profile, () => html`${TRAIT_DOMAINS.map(domainView(profile ?? {}))}`)}
        <div class="line-of">
          <span id="traits-progress" class="ss grow">
            ${traits.hasFailed() ? text('traitsLoadError') : profile ? progress(profile.progress ?? {}) : text('genericLoading')}
          </span>
          ${when(profile?.next?.length, () => html`<button id="traits-answer" class="btn is-sm" @click=${openQuiz}>${text('traitsAnswer')}</button>`)}
        </div>
        <p class="ss">${text('traitsNote')}</p>
      </section>`;
  }

  // Takes the round first, so that the inner function can be mapped over its items. Answers and
  // dismissals are looked up by question id, not by position.
  const questionView =
    ({ answers, dismissed }: QuizRound) =>
    ({ id, text: question }: QuizRound['items'][number]) => {
      // A declined question stays in the list, marked, and its button then carries the other text.
      const isDeclined = dismissed.has(id);
      return html`
        <section class="card ${isDeclined ? 'is-declined' : ''}">
          <p class="tt">${question}</p>
          <div class="scale">
            ${SCALE.map((value) => {
              const isOn = answers.get(id) === value;
              return html`<button class="btn ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${() => traits.answerQuiz(id, value)}>${value}</button>`;
            })}
          </div>
          <p class="line-of ss"><span class="grow">${text('traitsQuizDisagree')}</span><span>${text('traitsQuizAgree')}</span></p>
          <button class="link ss" aria-pressed=${isDeclined} @click=${() => traits.dismissQuestion(id)}>
            ${isDeclined ? `↩ ${text('traitsQuizDismissed')}` : `✕ ${text('traitsQuizDismiss')}`}
          </button>
        </section>`;
    };

  function quizView() {
    const round = traits.quiz();
    // `progress` is renamed to `all` because a function here already has that name. Without a
    // profile all four counts become 0.
    const { progress: all = {}, daily = {} } = traits.traitsData() ?? {};
    // The order matters, as `fillText` gets the counts by position: answered, total, today, goal.
    const counts = [all.answered ?? 0, all.total ?? 0, daily.today ?? 0, daily.goal ?? 0];
    // Draws nothing without a round. A click closes the quiz only if it lands on the scrim itself;
    // one inside the sheet bubbles up with another `target`. A round without items shows the "all
    // answered" text and no footer. With no answer chosen the footer button reads "shuffle" but
    // still runs `saveRound`.
    return when(
      round,
      () => html`
        <div class="scrim" @click=${(event: Event) => void (event.target === event.currentTarget && traits.closeQuiz())}>
          <div id="quiz" class="sheet" tabindex="-1" role="dialog" aria-modal="true" aria-labelledby="quiz-title">
            <header class="sheet-head">
              <div class="grow">
                <h2 id="quiz-title">${text('traitsQuizTitle')}</h2>
                <p id="quiz-progress" class="dim">${fillText(text('traitsQuizProgress'), ...counts)}</p>
              </div>
              <button id="quiz-close" class="round" aria-label=${text('traitsQuizClose')} @click=${traits.closeQuiz}>${icon('x')}</button>
            </header>
            <div id="quiz-list" class="sheet-body">
              ${
                round?.items.length
                  ? html`<p class="dim">${text('traitsQuizLead')}</p>${round.items.map(questionView(round))}`
                  : html`<p>${text('traitsQuizAllAnswered')}</p>`
              }
            </div>
            ${when(
              round?.items.length,
              () => html`
                <footer class="sheet-acts">
                  <button id="quiz-save" class="btn is-main ${isSaving ? 'is-busy' : ''}" ?disabled=${isSaving} @click=${saveRound}>
                    ${text(round?.answers.size ? 'traitsQuizSave' : 'traitsQuizShuffle')}
                  </button>
                </footer>`,
            )}
          </div>
        </div>`,
    );
  }

  traits.onChange(redraw);
  traits.onQuiz(redraw);

  return {
    view,
    quizView,
    /** Tells whether there was one to close. */
    closeQuiz(): boolean {
      // Has to be read before closing, since afterwards the store could no longer tell.
      const wasOpen = traits.quiz() !== null;
      if (wasOpen) traits.closeQuiz();
      return wasOpen;
    },
  };
}
