/*
 * Asks the service about a call and draws the questions with their answers. A question goes from
 * the bar or a chip to askCall, which hands it to the caller's put twice: first as waiting, then
 * under the same key with an answer or an error. The caller keeps the list; only the key counter
 * lives here. Unsent text is held in the engine's questions store, one draft for each call id.
 */
import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { CallQA } from '../../../../shared/calls';
import { ask } from '../../../kit/ask';
import type { U2 } from '../../u2';

/** A question about a call, and what came of it. */
export interface Question {
  /**
   * Stays the same from waiting to saved, so put can find the question's place. Fresh ones are
   * qa1, qa2 and so on, those of a record h0, h1, so the two kinds do not clash in one list.
   */
  key: string;
  q: string;
  /**
   * Ready to show: it already has the note below it when the service had not saved that note.
   */
  a: string;
  /** What the service wrote down for the person. */
  note: string;
  /** The note, or the answer, is among the notes. */
  saved: boolean;
  wait?: boolean;
  /**
   * Already translated, since it is shown as it stands.
   */
  error?: string;
}

/** Keeps a question in its place, or adds a new one. */
export type Put = (question: Question) => void;

/** A label, and what is asked with it. */
type Ready = readonly [label: string, question: string];
const MATTERS: Ready = ['Что важного?', 'Что в звонке важного: договорённости, задачи, цифры, сроки?'];
const MAIL: Ready = ['Письмо по итогам', 'Составь письмо по итогам звонка, готовое к отправке'];
export const LIVE_QUESTIONS: readonly Ready[] = [
  MATTERS,
  ['Итог сейчас', 'Кратко: о чём говорили до этой минуты?'],
  MAIL,
];
export const KEPT_QUESTIONS: readonly Ready[] = [
  MATTERS,
  ['Задачи', 'Какие задачи: кто что делает и к какому сроку?'],
  MAIL,
];

/** A note that nobody has saved is part of what there is to read. */
export const answerText = (a: string, note: string, saved: boolean) => (note && !saved ? `${a}\n\n${note}` : a);

/** One of a call's record. */
export const keptQuestion = ({ q, a, note, saved = false }: CallQA, index: number): Question => ({
  ...{ key: `h${index}`, q, note, saved },
  a: answerText(a, note, saved),
});

/** The call's assistant: the bar to ask it, and its answers. */
export function createAsking(u2: U2) {
  const { api, ic, toast, tr } = u2;
  const { notes, questions } = u2.engine.records;
  // Counts for one createAsking; a second one would begin at qa1 again, so their questions should
  // not share a list.
  let count = 0;

  /** `id`: a kept call's; empty for the one that is going on. */
  async function askCall(id: string, text: string, put: Put) {
    const q = text.trim();
    if (!q) return;
    // The base for both puts. It has no wait or error, so the final question drops the waiting
    // mark simply by not spreading it.
    const question = { key: `qa${++count}`, q, a: '', note: '', saved: false };
    // Put before the request, so the question is seen while the answer is on its way.
    put({ ...question, wait: true });
    const answer = await ask(() => api.callsAsk(id, q));
    if (answer?.ok) {
      // With a 'Done.', a note 'Buy milk' and saved false, the text is both, a blank line between
      // them. With saved true it is 'Done.' alone.
      const { a, note, saved = false } = answer.qa;
      return put({ ...question, a: answerText(a, note, saved), note, saved });
    }
    const isOffline = answer?.error === 'offline';
    const error = isOffline ? 'Нужен интернет — вопрос не ушёл' : 'Не получилось ответить — спросите ещё раз';
    put({ ...question, error: tr(error) });
  }

  async function save(question: Question, put: Put) {
    // The note is preferred, being written for keeping; without one the whole answer is saved.
    const answer = await notes.createNote(question.note || question.a);
    // Leaves the question as it was, so the button stays and saving can be tried again.
    if (!answer.ok) return u2.complain(answer, tr('Не получилось сохранить заметку'));
    put({ ...question, saved: true });
    toast(tr('Сохранено — ищите в Заметках'));
  }
  async function copy({ a }: Question) {
    if (await u2.copyText(a)) toast(tr('Скопировано'));
    else toast(tr('Не удалось скопировать'), null, 'err');
  }

  const actions = (question: Question, put: Put) => html`
    <div class="acts">
      ${
        question.saved
          ? html`<span class="said-so">${ic('check', 'sm')}${tr('Сохранено в заметках')}</span>`
          : html`<button class="btn is-sm is-quiet" data-act="note" @click=${() => save(question, put)}>${ic('notes', 'sm')}${tr('В заметки')}</button>`
      }
      <button class="btn is-sm is-quiet" data-act="copy" @click=${() => copy(question)}>${ic('copy', 'sm')}${tr('Копировать')}</button>
    </div>`;

  function answerView(question: Question, put: Put) {
    // Waiting and failed questions return early and get no buttons, as there is nothing to save or
    // copy yet.
    if (question.wait) return html`<p class="dim">${tr('Думаю…')}</p>`;
    if (question.error) return html`<p class="dim">${question.error}</p>`;
    return html`<div class="answer"><p dir="auto">${question.a}</p>${actions(question, put)}</div>`;
  }

  return {
    // nothing takes the aria-busy attribute away altogether once the answer is there.
    qaView: (question: Question, put: Put) => html`
      <section class="qa" aria-busy=${question.wait ? 'true' : nothing}>
        ${ic('sparkle')}<div><b dir="auto">${question.q}</b>${answerView(question, put)}</div>
      </section>`,

    askBar(id: string, ready: readonly Ready[], put: Put) {
      function submit(event: SubmitEvent) {
        // Otherwise the browser would submit the form itself and load a page.
        event.preventDefault();
        // Takes this call's draft out and keeps those of other calls. The id may be '', the call
        // going on, which is a valid key like the rest.
        const { [id]: asked = '', ...others } = questions.value();
        // Cleared before the answer comes, so the next question can be typed meanwhile.
        questions.type(others);
        askCall(id, asked, put);
      }
      // Writes a new object with one entry changed, so drafts of other calls survive.
      const type = ({ target }: Event) =>
        questions.type({ ...questions.value(), [id]: (target as HTMLInputElement).value });
      const invitation = tr('Спросите о звонке или скажите «запиши…»');
      // Chips are type="button" so that they ask at once without submitting the draft. The input
      // uses live, which compares with what the field really holds, so clearing the draft also
      // empties a field somebody typed in.
      return html`
        <form class="ask" @submit=${submit}>
          <div class="chips">
            ${ready.map(
              ([label, question]) =>
                html`<button type="button" class="chip" @click=${() => askCall(id, tr(question), put)}>${tr(label)}</button>`,
            )}
          </div>
          <label class="field">
            <input maxlength="1000" dir="auto" placeholder=${invitation} aria-label=${invitation}
              .value=${live(questions.value()[id] ?? '')} @input=${type} />
            <button class="btn is-sm">${ic('sparkle', 'sm')}${tr('Спросить')}</button>
          </label>
        </form>`;
    },
  };
}
