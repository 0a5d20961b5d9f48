/*
 * Shows the voice questions as a step of the first launch: the current question with its answers,
 * a retry button when none came, or the outcome. The quiz object owns the questions, picks and
 * phase, and reports each change through one callback. Kept here are only whether the page is on
 * and which question was last seen, which decide when the focus must move to the heading.
 */
import { html, nothing } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { answersOf } from '../../records/persona';
import type { U2 } from '../u2';
import { createQuiz } from './quiz';
import type { Step } from './step';

const LONGEST_CHIP = 26;
const PIPS_UNTIL_LOADED = 3;

/**
 * A text of 26 characters stays whole; one of 27 becomes its first 25 and an ellipsis, 26 again.
 */
const cut = (text: string) => (text.length > LONGEST_CHIP ? `${text.slice(0, LONGEST_CHIP - 1)}…` : text);

export interface QuizStep extends Step {
  /** For the summary; empty when nothing is known. */
  summary(): string;
}

/** `turned`: another question stands there now. */
export function createQuizStep(u2: U2, redraw: () => void, turned: () => void): QuizStep {
  const { api, tr, ic } = u2;
  let shown = 0;
  let isOn = false;
  const quiz = createQuiz({
    api,
    lang: u2.lang,
    changed() {
      redraw();
      // Finished counts as -1, which no question has, so the outcome also moves the focus. The
      // redraw has to come before this test, since only then has a removed button dropped its
      // focus to the body.
      const now = quiz.isFinished() ? -1 : quiz.at();
      // The button that was pressed may have gone, and the focus with it.
      if (isOn && (now !== shown || document.activeElement === document.body)) turned();
      shown = now;
    },
  });

  function label(): string {
    // A refusal takes the place of the question count until the next pick or step back clears it.
    if (quiz.isFinished()) return tr('Готово');
    if (quiz.isRefused()) return tr('Не получилось сохранить ответ');
    return quiz.cards().length > 0 ? tr('Вопрос %1 из %2', quiz.at() + 1, quiz.cards().length) : '';
  }

  function title(): string {
    // Null means the answers were just given here; a name, even an empty one, means the account
    // had a card before.
    if (quiz.isFinished()) {
      return tr(quiz.cardName() === null ? 'Murvo запомнил, как вы пишете' : 'Murvo уже знает, как вы пишете');
    }
    if (quiz.phase() === 'loading') return tr('Стиль');
    return quiz.cards()[quiz.at()]?.question ?? tr('Вопросы не загрузились');
  }

  const pips = () =>
    Array.from({ length: quiz.cards().length || PIPS_UNTIL_LOADED }, (_, index) => {
      // At question 2 of 4 the first pip is done, the second is on and two are plain. Before the
      // questions arrive three stand in their place.
      const isDone = quiz.isFinished() || index < quiz.at();
      return html`<i class=${isDone ? 'is-done' : index === quiz.at() ? 'is-on' : ''}></i>`;
    });

  function answers() {
    // With no card there is either loading, where the dots are enough, or a failed load, where the
    // button calls enter to ask again.
    const card = quiz.cards()[quiz.at()];
    if (!card && quiz.phase() === 'loading') return nothing;
    if (!card) return html`<button class="btn" @click=${quiz.enter}>${ic('retry')}${tr('Ещё раз')}</button>`;
    const options = answersOf(card);
    const isLeaving = quiz.phase() === 'leaving' || quiz.phase() === 'sending';
    // The key makes new buttons for each question, so none keeps the focus or look of the one
    // before.
    return keyed(
      quiz.at(),
      html`
        <div class="answers ${options.length === 3 ? 'is-three' : ''} ${isLeaving ? 'is-leaving' : ''}" .inert=${isLeaving}>
          ${options.map((option) => {
            const isOn = quiz.picked() === option.value;
            return html`
              <button class="card ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${() => quiz.pick(option)}>
                <b>${option.label}</b><span class="tick">${ic('check', 'sm')}</span>
              </button>`;
          })}
        </div>`,
    );
  }

  const outcome = () => html`
    <p class="lead">${tr('Каждая ваша диктовка будет ещё точнее. Всё можно поменять в разделе «Голос».')}</p>
    <div class="chips">${quiz.labels().map((text) => html`<span class="chip">${cut(text)}</span>`)}</div>`;

  const waiting = () => html`<p class="dots-line"><span class="dots"><i></i><i></i><i></i></span></p>`;

  return {
    name: 'Стиль',
    skip: 'Пропустить',
    isOpen: quiz.isFinished,
    enter() {
      // Set first, because quiz.enter reports its loading phase at once and the callback reads
      // this flag.
      isOn = true;
      quiz.enter();
    },
    leave() {
      // An answer that arrives later still redraws, but no longer pulls the focus to this page.
      isOn = false;
    },
    back: quiz.back,
    // An existing card's name wins; otherwise a finished quiz gives its first two answers, such as
    // "yes · no".
    summary: () => quiz.cardName() ?? (quiz.isFinished() ? quiz.labels().slice(0, 2).join(' · ') : ''),
    view: () => html`
      <p class=${quiz.isRefused() ? 'refused' : 'cap'} role="status">${label()}</p>
      <h1 tabindex="-1" class="is-question">${title()}</h1>
      <div class="pips" aria-hidden="true">${pips()}</div>
      <div class="answer-place">
        ${quiz.isFinished() ? outcome() : answers()}
        ${quiz.phase() === 'loading' || quiz.phase() === 'sending' ? waiting() : nothing}
      </div>`,
  };
}
