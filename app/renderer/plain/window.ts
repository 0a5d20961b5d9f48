import { html, nothing, render, type TemplateResult } from 'lit-html';
import type { Engine } from '../engine/engine';
import type { HomeState } from '../engine/home';
import { createOscillogram } from '../engine/oscillogram';
import { ask } from '../kit/ask';

/** The window until its real screens stand: who is signed in, what is going on, and the last text. */
export function mountWindow(engine: Engine, page: Document): void {
  const { api, language, notices, home } = engine;
  const { text } = language;
  const root = page.getElementById('window');
  if (!root) return;

  let signingUp = false;
  let busy = false;
  let refusal = '';

  async function signIn(event: SubmitEvent) {
    event.preventDefault();
    const form = event.currentTarget;
    if (busy || !(form instanceof HTMLFormElement)) return;
    const entered = new FormData(form);
    const [email, password] = [String(entered.get('email')).trim(), String(entered.get('password'))];
    busy = true;
    refusal = '';
    draw();
    const answer = await ask(() => (signingUp ? api.signup(email, password) : api.login(email, password)));
    busy = false;
    if (answer?.ok) form.reset();
    else refusal = answer?.message || text('genericError');
    draw();
  }

  const signInView = () => html`
    <form class="sign-in" @submit=${signIn}>
      <h1>${text(signingUp ? 'authTitleSignup' : 'authTitleSignin')}</h1>
      <label class="field">
        <input name="email" type="email" required autocomplete="username" placeholder=${text('fieldEmail')} />
      </label>
      <label class="field">
        <input name="password" type="password" required minlength="8" placeholder=${text('fieldPassword')}
          autocomplete=${signingUp ? 'new-password' : 'current-password'} />
      </label>
      <p class="error" role="alert">${refusal}</p>
      <button class="btn is-lg is-main ${busy ? 'is-busy' : ''}">${text(signingUp ? 'submitSignup' : 'submitSignin')}</button>
      <p class="dim">
        ${text(signingUp ? 'togglePromptSignin' : 'togglePromptSignup')}
        <button class="link" type="button" @click=${() => {
          signingUp = !signingUp;
          refusal = '';
          draw();
        }}>${text(signingUp ? 'toggleActionSignin' : 'toggleActionSignup')}</button>
      </p>
    </form>`;

  const lastView = (last: string) => html`
    <section class="last card">
      <header>
        <span class="cap">${text('lastResultLabel').replace(' · %1$s', '')}</span>
        <button class="btn is-sm is-quiet" @click=${() => {
          ask(() => api.copyToClipboard(last));
          engine.showNotice(text('copiedToClipboard'));
        }}>${text('resultCopy')}</button>
      </header>
      <p>${last}</p>
    </section>`;

  function homeView() {
    const state = home.homeState();
    const key = engine.environment.lastEnv()?.hotkeyActive ?? engine.account.settings().globalShortcut;
    const last = home.lastResult();
    return html`
      ${state === 'listening' ? html`<canvas id="lst-wave"></canvas>` : nothing}
      ${state === 'processing' ? html`<canvas id="wave"></canvas>` : nothing}
      ${state === 'idle' || state === 'result' ? html`<hr class="line" />` : nothing}
      <div class="acts" aria-live="polite">${
        state === 'listening'
          ? html`
            <button class="btn" @click=${() => ask(() => api.requestAbort())}>${text('cancel')}</button>
            <button class="btn is-main" @click=${() => ask(() => api.requestToggle())}>${text('resultDone')}</button>`
          : state === 'processing'
            ? html`<span class="dim">${text('hudWriting')}</span>`
            : html`<span class="dim"><span class="kbd">${language.hotkeyLabel(key)}</span> ${text('hotkeyTip')}</span>`
      }</div>
      ${last ? lastView(last) : nothing}`;
  }

  const questionView = () => {
    const question = notices.question();
    return question
      ? html`
        <div class="scrim">
          <div class="sheet is-ask" role="alertdialog" aria-labelledby="confirm-title">
            <h2 id="confirm-title">${question.title}</h2>
            <p class="dim">${question.body}</p>
            <div class="sheet-acts">
              <button id="confirm-cancel" class="btn" @click=${() => notices.answer(false)}>${text('cancel')}</button>
              <button class="btn is-main" @click=${() => notices.answer(true)}>${question.confirm}</button>
            </div>
          </div>
        </div>`
      : nothing;
  };

  function placeView(): TemplateResult | typeof nothing {
    switch (engine.account.state()?.state) {
      case 'unreachable':
        return html`<h1>${text('offlineTitle')}</h1><p class="dim">${text('offlineHint')}</p>`;
      case 'auth':
        return signInView();
      case 'main':
        return homeView();
      default:
        return nothing;
    }
  }

  function draw() {
    const notice = notices.notice();
    render(
      html`
        <header class="bar">
          <b>Murvo</b>
          <button class="round is-sm" title=${text('winMin')} @click=${() => ask(() => api.minimize())}>–</button>
          <button class="round is-sm" title=${text('winClose')} @click=${() => ask(() => api.close())}>×</button>
        </header>
        <div class="place">${placeView()}</div>
        ${notice ? html`<div class="toast ${notice.isError ? 'is-err' : ''}" role="status">${notice.text}</div>` : nothing}
        ${questionView()}`,
      root as HTMLElement,
    );
  }

  const canvas = (id: string) => {
    const found = page.getElementById(id);
    return found instanceof HTMLCanvasElement ? found : null;
  };
  const oscillogram = createOscillogram(() => canvas('lst-wave'), engine.recording.graph.lstLevel);
  let wave: ReturnType<typeof engine.recording.waves.createWave> = null;
  /** Moves only while something is going on. */
  function animate(state: HomeState) {
    oscillogram.stopListeningWave();
    engine.recording.waves.stopWaveLoop();
    wave?.remove();
    wave = engine.recording.waves.createWave(canvas('wave'), { bars: 56 });
    if (state === 'listening') oscillogram.startListeningWave();
    if (state === 'processing') engine.recording.waves.startWaveLoop();
  }

  const { applyState, setHomeState } = engine;
  engine.startWaveLoop = () => {};
  engine.applyState = (next) => {
    applyState(next);
    draw();
  };
  engine.setHomeState = (next) => {
    setHomeState(next);
    draw();
    animate(next);
  };
  home.onLastResult(draw);
  language.onChange(draw);
  notices.onChange(() => {
    const asked = page.getElementById('confirm-cancel');
    draw();
    if (!asked) page.getElementById('confirm-cancel')?.focus();
  });
  page.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && notices.question()) notices.answer(false);
  });
  draw();
}
