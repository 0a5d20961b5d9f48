/*
 * Builds the closing page of the first launch, which sums up in chips what was set up. The
 * language chip is read from the engine's choices and the rest from the ports, anew at each
 * drawing. A port that gives an empty text leaves no chip. Coming to the page starts one timer for
 * the confetti, and leaving it clears the same timer.
 */
import { html, nothing } from 'lit-html';
import { type LanguageRow, MURVO_SPEAK, MURVO_WRITE } from '../../../shared/languages';
import type { U2 } from '../u2';
import { throwConfetti } from './confetti';
import type { Step } from './step';

export interface DonePorts {
  keyLabel(): string;
  /** How a dictation starts. */
  advice(): unknown;
  /** Phrases and names of what was set up; empty for what was passed by. */
  microphone(): string;
  style(): string;
  finish(): void;
}

const CONFETTI_AFTER_MS = 380;

/**
 * A code that the table doesn't know falls back to its first row, so only an empty table gives
 * undefined.
 */
const rowOf = (table: readonly LanguageRow[], code: string) => table.find(([known]) => known === code) ?? table[0];

export function createDoneStep(u2: U2, { keyLabel, advice, microphone, style, finish }: DonePorts): Step {
  const { engine, obRoot, tr, ic } = u2;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function languages() {
    const spoken = rowOf(MURVO_SPEAK, engine.choices.value('source'));
    // An empty output is the choice to write as spoken: it is no language, so it must not reach
    // the fallback of the lookup.
    const written = engine.choices.value('output') ? rowOf(MURVO_WRITE, engine.choices.value('output')) : null;
    const side = (row: LanguageRow) => html`${row[3] ? html`<span class="flag">${row[3]}</span>` : nothing}${row[2]}`;
    return html`
      <span class="chip">
        ${spoken?.[0] === 'auto' ? tr('Определять сам') : spoken && side(spoken)}
        <span class="arr">→</span>
        ${written ? side(written) : tr('как сказано')}
      </span>`;
  }

  const ticked = (text: string) => (text ? html`<span class="chip">${ic('check', 'sm')}${text}</span>` : nothing);

  return {
    name: 'Готово',
    enter() {
      // The canvas is sought only when the time is up, and without one nothing is thrown.
      timer = setTimeout(() => {
        const canvas = obRoot.querySelector<HTMLCanvasElement>('.confetti');
        if (canvas) throwConfetti(canvas);
      }, CONFETTI_AFTER_MS);
    },
    leave: () => clearTimeout(timer),
    view: () => html`
      <div class="ob-wave is-sent"><i></i><i></i><i></i><svg aria-hidden="true"><use href="#ribbon" /></svg></div>
      <h1 tabindex="-1">${tr('Всё')} <em>${tr('готово')}</em></h1>
      <p class="lead">${advice()}</p>
      <div class="chips">${languages()}${ticked(keyLabel())}${ticked(tr(microphone()))}${ticked(style())}</div>
      <button class="btn is-lg is-main ob-open" @click=${finish}>${tr('Открыть Murvo')}${ic('arrow')}</button>`,
  };
}
