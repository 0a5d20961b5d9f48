/*
 * Draws the home stage according to the engine's state: at rest with the microphone button, typing
 * line and functions, then listening, processing, and the result. The typed text lives here and is
 * lent to the functions panel through `value` and `put`, so both work on the same string. While
 * `view` draws, `setHomeState` tidies up around a change of state and starts or stops the
 * listening wave. `followWave` has to run after a drawing, since it looks for its canvas in the
 * document.
 */
import { html, type TemplateResult } from 'lit-html';
import type { HomeState } from '../engine/home';
import type { Wave } from '../engine/recorder/waves';
import { ask } from '../kit/ask';
import { createFunctions } from './functions';
import type { createLanguageSheet } from './language-sheet';
import { createOscillogram } from './oscillogram';
import { createResultView } from './result-view';
import { icon, type Sheet } from './sheet';
import type { createShowcase } from './showcase';

export interface HomeParts {
  languages: ReturnType<typeof createLanguageSheet>;
  showcase: ReturnType<typeof createShowcase>;
}

/** The stage of a dictation: at rest, listening, writing, and the result. */
export function createHomePanel(sheet: Sheet, { languages, showcase }: HomeParts) {
  const { engine, api, text, redraw, afterDrawing } = sheet;
  const { home, recording, result } = engine;
  let typed = '';
  let sending = false;
  let wave: Wave | null = null;

  const typeField = () => document.querySelector<HTMLInputElement>('#type-field');
  // `put` moves the focus after the drawing, when the field already shows the new text.
  const functions = createFunctions(sheet, {
    value: () => typed,
    put(next) {
      typed = next;
      redraw();
      afterDrawing(() => typeField()?.focus());
    },
  });
  const resultView = createResultView(sheet);
  const oscillogram = createOscillogram(
    () => document.querySelector<HTMLCanvasElement>('#lst-wave'),
    recording.meter.lstLevel,
  );

  async function sendTypedText() {
    // The flag stops a second send, by key or by button, while the first is under way.
    if (sending || !typed.trim()) return;
    sending = true;
    const sent = typed;
    const wentThrough = await result.sendTypedText(sent);
    sending = false;
    // A failed send keeps the text for another try. A text that differs from the sent one is kept
    // too: the functions can put something new in the field during the wait, even while the field
    // is disabled.
    if (wentThrough && typed === sent) typed = '';
    redraw();
  }

  // An Enter that confirms a word in an input method must not send the text, hence the
  // `isComposing` test.
  const typeKey = (event: KeyboardEvent) => void (event.key === 'Enter' && !event.isComposing && sendTypedText());

  function lastResult() {
    const last = home.lastResult();
    const copy = async () => {
      const answer = await ask(() => api.copyToClipboard(last));
      engine.showNotice(answer?.ok ? text('copiedToClipboard') : text('genericError'), !answer?.ok);
    };
    return html`
      <section class="card last-result">
        <header class="line-of">
          <span class="cap grow">${text('lastResultLabel').replace(' · %1$s', '')}</span>
          <button id="result-copy" class="btn is-sm is-quiet" ?disabled=${!last} @click=${copy}>${text('resultCopy')}</button>
        </header>
        <p id="result-text" class="spoken-text ${last ? '' : 'is-placeholder'}">${last || text('noResultYet')}</p>
      </section>`;
  }

  const idle = () => html`
    <canvas id="wave"></canvas>
    <button id="mic-button" class="mic-orb" aria-label=${text('pressHint')} @click=${() => ask(() => api.requestToggle())}>${icon('mic', 'lg')}</button>
    <p class="dim">${text('pressHint')}</p>
    ${languages.button()}
    <div class="line-of type-line">
      <label class="field grow">
        <input id="type-field" placeholder=${text('typePlaceholder')} .value=${typed} ?disabled=${sending} @keydown=${typeKey}
          @input=${() => {
            typed = typeField()?.value ?? '';
            redraw();
          }} />
      </label>
      <button id="type-send" class="round is-fill" aria-label=${text('spSend')} ?disabled=${sending || !typed.trim()}
        @click=${sendTypedText}>${icon('enter')}</button>
    </div>
    ${functions.view()} ${lastResult()} ${showcase.view()}`;

  const listening = () => html`
    <h1>${text('listeningLabel')}</h1>
    <p class="dim">${text('listeningHint')}</p>
    <canvas id="lst-wave"></canvas>
    <div class="line-of">
      <button id="lst-cancel" class="btn" @click=${() => ask(() => api.requestAbort())}>${text('listeningCancel')}</button>
      <button id="lst-done" class="btn is-main" @click=${() => ask(() => api.requestToggle())}>${text('listeningDone')}</button>
    </div>`;

  const processing = () => html`
    <h1>${text('processingLabel')}</h1>
    <p class="dim">${text('processingHint')}</p>
    <span class="dots"><i></i><i></i><i></i></span>`;

  // Typing by `HomeState` makes the compiler demand a drawing for each state.
  const stages: Record<HomeState, () => TemplateResult> = {
    idle,
    listening,
    processing,
    result: () => html`${resultView.view()}`,
  };

  /** Each drawing may bring a new canvas or take the old one away. */
  function followWave() {
    const canvas = document.querySelector<HTMLCanvasElement>('#wave');
    // The same canvas keeps its running wave, and having neither canvas nor wave also needs no
    // work, so this can be called after each drawing.
    if (canvas === (wave?.canvas ?? null)) return;
    // The old wave is removed before another is made for the new canvas. When the canvas has gone,
    // `createWave` is called with null.
    wave?.remove();
    wave = recording.waves.createWave(canvas, { bars: 56, mirrored: true, idleAmp: 0.1 });
  }

  return {
    renderResult: resultView.renderResult,
    refit: resultView.refit,
    toggleFuncPanel: functions.toggleFuncPanel,
    followWave,

    setHomeState(next: HomeState) {
      // The language sheet and the functions panel belong to the idle stage, so both are closed
      // when it is left.
      if (next !== 'idle') {
        languages.closeLangSheet();
        functions.closeFuncPanel();
      }
      if (next !== 'result') resultView.leave();
      // Stopped at each change of state and started again just for listening. The start waits for
      // the drawing, because `#lst-wave` is not in the document until the listening stage is
      // drawn.
      oscillogram.stopListeningWave();
      redraw();
      if (next === 'listening') afterDrawing(oscillogram.startListeningWave);
    },
    // The stage comes from `home.homeState()` and not from the argument of `setHomeState`, so the
    // engine must already hold the new state when the redraw happens.
    view: () => html`<div class="stage is-${home.homeState()}" aria-live="polite">${stages[home.homeState()]()}</div>`,
  };
}
