import { html } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import type { VoiceCard } from '../../shared/traits';
import type { TextKey } from '../../texts';
import { fillText } from '../kit/i18n';
import { reasonOf } from '../kit/reason';
import { answersOf, type PersonaQuiz } from '../records/persona';
import { type Sheet, when } from './sheet';

const PERSONA_AXES = [
  ['directness', 'personaAxisDirectness'],
  ['warmth', 'personaAxisWarmth'],
  ['formality', 'personaAxisFormality'],
  ['humor', 'personaAxisHumor'],
  ['verbosity', 'personaAxisVerbosity'],
] as const satisfies readonly (readonly [axis: string, label: TextKey])[];
const DOTS = [1, 2, 3, 4, 5];
const MIDDLE = 3;

type Axes = Readonly<Record<string, number>>;

/** The card as it stands in the fields. */
interface Draft {
  axes: Axes;
  self: string;
  moves: string;
  avoid: string;
}

const personaLines = (typed: string) => typed.split('\n').flatMap((line) => line.trim() || []);

/** The person's own card: made by a few questions, changed by hand, deleted. A portrait and no grade, so it has no numbers. */
export function createPersonaCard({ engine, text, redraw }: Sheet) {
  const { persona } = engine.records;
  let draft: Draft | null = null;
  /** A request is out whose answer decides what stands here. */
  let isWaiting = false;

  const refuse = (answer: { status?: number; message?: string } | null) => {
    if (answer?.status !== 401) engine.showNotice(reasonOf(answer, text('voicePassportError')), true);
  };
  async function during<Result>(work: Promise<Result>): Promise<Result> {
    isWaiting = true;
    redraw();
    const result = await work;
    isWaiting = false;
    redraw();
    return result;
  }

  async function start() {
    if (!(await during(persona.startPersonaQuiz()))) refuse(null);
  }
  async function pick(value: number | null) {
    if ((await persona.pickPersonaQuiz(value)) === 'failed') refuse(null);
  }

  function edit({ axes, self_description: self, signature_moves: moves, avoid }: VoiceCard) {
    const lines = (items: VoiceCard['avoid']) => items?.join('\n') ?? '';
    draft = { axes: axes ?? {}, self: self ?? '', moves: lines(moves), avoid: lines(avoid) };
    redraw();
  }
  function endEdit() {
    draft = null;
    redraw();
  }
  async function save({ axes, self, moves, avoid }: Draft) {
    const answer = await during(
      // What else the service keeps on the card is its own.
      persona.savePersona(({ archetype = '', register_by_language = {} }) => ({
        archetype,
        axes,
        signature_moves: personaLines(moves),
        avoid: personaLines(avoid),
        self_description: self,
        register_by_language,
      })),
    );
    if (answer.ok) endEdit();
    else refuse(answer);
  }

  async function remove() {
    const question = {
      title: text('personaDeleteTitle'),
      body: text('personaDeleteBody'),
      confirm: text('voiceForgetAction'),
    };
    if (!(await engine.murvoConfirm(question))) return;
    const answer = await persona.deletePersona();
    if (answer.ok) engine.showNotice(text('personaDeleteDone'));
    else refuse(answer);
  }

  const axesView = (axes: Axes, set: ((axis: string, value: number) => void) | null) =>
    PERSONA_AXES.map(([axis, key]) => {
      const known = axes[axis] ?? MIDDLE;
      const value = known >= 1 && known <= 5 ? known : MIDDLE;
      const label = text(key);
      const dot = (at: number) => {
        const lit = at <= value ? 'is-on' : '';
        return set
          ? html`<button class="axis-dot ${lit}" aria-label="${label} ${at}" @click=${() => set(axis, at)}></button>`
          : html`<i class="axis-dot ${lit}"></i>`;
      };
      return html`<div class="line-of" data-axis=${axis}><span class="grow">${label}</span>${DOTS.map(dot)}</div>`;
    });

  const empty = () => html`
    <p class="dim">${text('personaEmptyBody')}</p>
    <button id="persona-quiz-start" class="btn is-main" @click=${start}>${text('personaQuizStart')}</button>`;

  function quizView({ cards, index }: PersonaQuiz) {
    const card = persona.quizCard();
    if (!card || index >= cards.length) return waiting();
    return html`
      <p class="line-of">
        <span class="ss grow">${fillText(text('personaQuizProgress'), index + 1, cards.length)}</span>
        <button id="pq-skip" class="link" @click=${() => pick(null)}>${text('personaQuizSkip')}</button>
      </p>
      <h3>${card.question}</h3>
      ${answersOf(card).map(({ label, value }) => html`<button class="btn pq-answer" @click=${() => pick(value)}>${label}</button>`)}`;
  }

  const pills = (title: TextKey, items: VoiceCard['avoid'], classes = '') => {
    const told = items?.filter((item) => item.trim()) ?? [];
    return when(
      told.length > 0,
      () => html`
        <p class="cap">${text(title)}</p>
        <div class="chips ${classes}">${told.map((item) => html`<span class="chip">${item}</span>`)}</div>`,
    );
  };

  function cardView(card: VoiceCard) {
    const self = card.self_description?.trim();
    const registers = Object.entries(card.register_by_language ?? {});
    const { answered = 0, wins = 0 } = persona.duel() ?? {};
    return html`
      <h3 id="persona-archetype">${card.archetype}</h3>
      ${axesView(card.axes ?? {}, null)} ${pills('personaMoves', card.signature_moves)}
      ${pills('personaAvoid', card.avoid, 'is-avoided')}
      ${when(self, () => html`<p id="persona-self">${fillText(text('personaSelfQuote'), self ?? '')}</p>`)}
      ${when(
        registers.length > 0,
        () => html`
          <p class="cap">${text('personaRegisters')}</p>
          ${registers.map(([code, register]) => html`<p class="line-of"><span class="kbd">${code}</span>${register}</p>`)}`,
      )}
      ${when(answered > 0, () => html`<p id="persona-duel" class="ss">${fillText(text('personaDuelStats'), wins, answered)}</p>`)}
      <div class="line-of">
        <button id="persona-edit" class="btn is-sm" @click=${() => edit(card)}>${text('personaEdit')}</button>
        <button id="persona-delete" class="btn is-sm is-danger" @click=${remove}>${text('personaDelete')}</button>
      </div>`;
  }

  function editView(now: Draft) {
    const put = (changed: Partial<Draft>) => {
      if (draft) draft = { ...draft, ...changed };
      redraw();
    };
    const field = (part: 'self' | 'moves' | 'avoid', title: TextKey, hint: TextKey) => html`
      <label class="cap" for="persona-edit-${part}">${text(title)}</label>
      <textarea id="persona-edit-${part}" rows=${part === 'self' ? 2 : 3} placeholder=${text(hint)} .value=${live(now[part])}
        @input=${(event: Event) => put({ [part]: (event.target as HTMLTextAreaElement).value })}></textarea>`;
    return html`
      ${field('self', 'personaSelfLabel', 'personaSelfHint')}
      ${axesView(now.axes, (axis, value) => put({ axes: { ...now.axes, [axis]: value } }))}
      ${field('moves', 'personaMoves', 'personaLines')} ${field('avoid', 'personaAvoid', 'personaLines')}
      <div class="line-of">
        <button id="persona-save" class="btn is-sm is-main ${isWaiting ? 'is-busy' : ''}" ?disabled=${isWaiting} @click=${() => save(now)}>
          ${text('personaSave')}
        </button>
        <button id="persona-cancel" class="btn is-sm is-quiet" @click=${endEdit}>${text('cancel')}</button>
      </div>`;
  }

  const waiting = () => html`<p class="dim">${text('genericLoading')}</p>`;

  function stateView() {
    const card = persona.persona();
    const quiz = persona.quiz();
    if (card) return draft ? editView(draft) : cardView(card);
    if (quiz) return quizView(quiz);
    return isWaiting || persona.isLoading() ? waiting() : empty();
  }

  persona.onChange(redraw);

  return {
    isEdited: () => draft !== null,
    view: () =>
      html`<section id="persona" class="card"><h2 class="cap">${text('personaSection')}</h2>${stateView()}</section>`,
  };
}
