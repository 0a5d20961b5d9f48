import { html, nothing } from 'lit-html';
import { answersOf, type PersonaQuiz } from '../../../records/persona';
import type { U2 } from '../../u2';

const GOAL = 5;
const DOTS = 5;
const SCALE = [1, 2, 3, 4, 5];

export interface QuestionsPorts {
  redraw(): void;
  /** Another device has changed what the screen shows. */
  reload(): void;
}

/** What sharpens the voice card: its first questions, the day's questions and the blind pick. */
export function createQuestions(u2: U2, { redraw, reload }: QuestionsPorts) {
  const { tr } = u2;
  const { persona, traits } = u2.engine.records;
  const unsaved = () => tr('Не получилось сохранить ответ');
  /** The answer that is on its way. */
  let picked: { id: string; value: number } | null = null;

  async function reply(value: number | null) {
    const outcome = await persona.pickPersonaQuiz(value);
    if (outcome === 'made') u2.toast(tr('Карточка готова — Murvo пишет вашим голосом'));
    if (outcome === 'exists') reload();
    if (outcome === 'failed') u2.toast(unsaved(), null, 'err');
  }

  async function answer(id: string, value: number) {
    // The second half of a double press.
    if (picked?.id === id && picked.value === value) return;
    const mine = { id, value };
    picked = mine;
    redraw();
    const saved = await traits.answerTrait(id, value);
    if (picked === mine) picked = null;
    redraw();
    if (saved.ok) u2.toast(tr('Ответ учтён — Murvo пишет точнее'));
    else u2.complain(saved, unsaved());
  }

  async function pick(side: 'a' | 'b') {
    if (!(await persona.pickPair(side))) u2.toast(unsaved(), null, 'err');
  }

  const dots = (count: number, lit: number) => html`
    <span class="asked" aria-hidden="true">
      ${Array.from({ length: count }, (_, at) => html`<i class=${at < lit ? 'is-lit' : ''}></i>`)}
    </span>`;

  const foot = (skip: () => unknown) => html`
    <footer>
      <span>${tr('Каждый ответ уточняет, как Murvo пишет вашим голосом')}</span>
      <button class="link" data-ask="skip" @click=${skip}>${tr('Пропустить')}</button>
    </footer>`;

  function firstQuestions({ cards, index }: PersonaQuiz) {
    const card = persona.quizCard();
    const number = Math.min(index + 1, cards.length);
    return html`
      <section class="card query ${index < cards.length ? '' : 'is-sent'}">
        <header>
          <p class="cap">${tr('%1 вопросов о вас · вопрос %2 из %3', cards.length, number, cards.length)}</p>
          ${dots(cards.length, number)}
        </header>
        <h3>${card?.question}</h3>
        <div class="replies">
          ${card ? answersOf(card).map(({ label, value }) => html`<button @click=${() => reply(value)}>${label}</button>`) : nothing}
        </div>
        ${foot(() => reply(null))}
      </section>`;
  }

  function daily() {
    const profile = traits.traitsData();
    // Nobody is thanked for questions that could not be read.
    if (!profile) return nothing;
    const goal = profile.daily?.goal || GOAL;
    const today = profile.daily?.today || 0;
    const question = profile.next?.[0];
    if (!question) {
      return html`
        <section class="card query">
          <header><p class="cap">${tr('%1 вопросов в день · сегодня %2', goal, today)}</p>${dots(DOTS, today)}</header>
          <h3>${tr('На сегодня всё — спасибо!')}</h3>
          <p class="dim">${tr('Новые вопросы появятся завтра.')}</p>
        </section>`;
    }
    return html`
      <section class="card query">
        <header>
          <p class="cap">${tr('%1 вопросов в день · вопрос %2 из %3', goal, Math.min(today + 1, goal), goal)}</p>
          ${dots(DOTS, today + 1)}
        </header>
        <h3 id="trait-question" aria-live="polite">${question.text}</h3>
        <div class="scale" role="group" aria-labelledby="trait-question">
          ${SCALE.map((value) => {
            const isOn = picked?.id === question.id && picked.value === value;
            return html`<button class=${isOn ? 'is-on' : ''} @click=${() => answer(question.id, value)}>${value}</button>`;
          })}
        </div>
        <p class="ends"><span>${tr('Не про меня')}</span><span>${tr('Точно про меня')}</span></p>
        ${foot(() => traits.skipTrait(question.id))}
      </section>`;
  }

  return {
    questions() {
      const quiz = persona.persona() ? null : persona.quiz();
      return quiz ? firstQuestions(quiz) : daily();
    },

    blindPick() {
      const pair = persona.pair();
      const { answered = 0, wins = 0 } = persona.duel() ?? {};
      if (!pair && answered === 0) return nothing;
      const tally = answered > 0 ? tr('Вашу карточку выбрали %2 из %1 раз', answered, wins) : '';
      const verdict = pair?.isOwn
        ? `✓ ${tr('Верно — так пишете вы.')}`
        : tr('Запомнил — карточка подстроится под вас.');
      const isTold = pair !== null && pair.isOwn !== null;
      const side = (name: 'a' | 'b') => {
        const isRight = pair?.isOwn === true && pair.pick === name;
        return html`
          <button class=${isRight ? 'is-right' : isTold ? 'is-dim' : ''} data-side=${name} dir="auto"
            ?disabled=${Boolean(pair?.pick)} @click=${() => pick(name)}>${pair?.[name]}</button>`;
      };
      return html`
        <section class="card blind">
          <header><p class="cap">${tr('Слепой выбор · какой текст ваш?')}</p></header>
          ${pair ? html`<div class="two">${side('a')}${side('b')}</div>` : nothing}
          <p class="ss" role="status">
            ${isTold ? `${verdict}${tally && ` ${tally}.`}` : tally || tr('Какой из двух текстов звучит как вы?')}
          </p>
        </section>`;
    },
  };
}
