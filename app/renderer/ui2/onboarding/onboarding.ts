/*
 * Joins the seven pages of the first launch to the window. Each step keeps its own state and view,
 * the flow keeps the position, and one draw function renders everything into obRoot, so a step
 * that calls draw refreshes the progress line and the footer too. Keys are caught on the window
 * and go first to the current step, then to the shared rule for Enter. Events from u2 show the
 * pages, move between sign-in and the rest as the account changes, and repaint on new state or
 * language. Finishing saves the settings before the state is read again and applied.
 */
import { html, nothing, render } from 'lit-html';
import { ask } from '../../kit/ask';
import type { Join } from '../u2';
import { createDoneStep } from './done-step';
import { createFlow } from './flow';
import { createKeyStep } from './key-step';
import { createLanguagesStep } from './languages-step';
import { createMicrophoneStep } from './microphone-step';
import { withBold } from './phrases';
import { createQuizStep } from './quiz-step';
import { createSignInStep } from './sign-in-step';
import type { Step } from './step';
import { createWelcomeStep } from './welcome-step';

declare module '../u2' {
  interface U2 {
    /** Goes to a page of the first launch, from 0, the sign-in, to 6, the summary. */
    obGo(page: number): void;
  }
}

/**
 * How long finish waits between setting is-changing on the root element and saving the settings.
 */
const COVERED_MS = 320;

/** From signing in to the first dictation: one question at a time, over the whole window. */
export const joinOnboarding: Join<'obGo'> = (u2) => {
  const { api, engine, obRoot, tr, ic, on } = u2;
  const { account } = engine;
  let isFinishing = false;

  const signIn = createSignInStep(u2, draw);
  const microphone = createMicrophoneStep(u2, draw);
  const key = createKeyStep(u2, draw);
  const quiz = createQuizStep(u2, draw, focusHeading);
  const done = createDoneStep(u2, {
    keyLabel: key.working,
    advice: key.advice,
    microphone: microphone.summary,
    style: quiz.summary,
    finish,
  });
  // The order here is the page number that obGo and flow.at use. The progress phrase has a fixed
  // 5, the pages between the first and the last, so another step means changing that phrase too.
  const steps = [signIn, createWelcomeStep(u2), microphone, createLanguagesStep(u2, draw), key, quiz, done];
  const last = steps.length - 1;

  // Drawing comes first because focusHeading looks for the page with is-on; the other way round it
  // would focus the heading of the page just left.
  const flow = createFlow({
    steps,
    moved() {
      draw();
      focusHeading();
    },
  });
  /** A screen reader reads it, and the next press of Tab begins there. */
  function focusHeading() {
    obRoot.querySelector<HTMLElement>('.ob-step.is-on h1')?.focus({ preventScroll: true });
  }

  /** Without a connection nobody is signed out. */
  const isSignedIn = () => {
    // An unreachable account counts as signed in only past page 0, so a lost connection doesn't
    // open the way back to the sign-in page.
    const state = account.state();
    return state?.state === 'main' || (state?.state === 'unreachable' && flow.at() > 0);
  };
  // Must agree with the limit in back: once signed in, page 1 is the earliest, so the button is
  // disabled there.
  const isFirst = () => flow.at() === 0 || (flow.at() === 1 && isSignedIn());
  const back = () => flow.back(isSignedIn() ? 1 : 0);

  // The flag covers all the waiting below, so a second Enter or click can't save twice.
  async function finish() {
    if (isFinishing) return;
    isFinishing = true;
    flow.step().leave?.();
    const { classList } = document.documentElement;
    classList.add('is-changing');
    await new Promise((resolve) => setTimeout(resolve, COVERED_MS));
    await account.saveSettings({
      welcomed: true,
      sourceLanguage: engine.choices.value('source'),
      defaultOutputLanguage: engine.choices.value('output'),
      uiLanguage: u2.lang(),
    });
    const state = await ask(() => api.getState());
    if (state) engine.applyState(state);
    classList.remove('is-changing');
    isFinishing = false;
    // Once the applied state has taken the window elsewhere, the flow is put back to the sign-in
    // page for the next showing.
    if (!u2.isOb()) flow.go(0);
  }

  const progress = () => {
    // On page 2 the text says step 2 of 5, the first bar is done, the second is on and three are
    // plain. The first and last pages show neither text nor bars.
    const at = flow.at();
    const isShown = at > 0 && at < last;
    return html`
      <div class="ob-steps">
        <p role="status">${isShown ? withBold(tr('Шаг %1 из 5 · %2', '%1', tr(flow.step().name)), at) : nothing}</p>
        <div aria-hidden="true" ?hidden=${!isShown}>
          ${steps.slice(1, last).map((_, index) => html`<i class=${index + 1 < at ? 'is-done' : index + 1 === at ? 'is-on' : ''}></i>`)}
        </div>
      </div>`;
  };

  const page = (step: Step, index: number) => {
    // At page 3 the pages 2, 3 and 4 have content and the others are empty sections. A page
    // further away loses its DOM, so what must survive has to live in the step, not in its
    // elements.
    const at = flow.at();
    const place = index === at ? 'is-on' : index < at ? 'is-before' : 'is-after';
    // The others would only keep the first picture waiting.
    const isNear = Math.abs(index - at) <= 1;
    return html`<section class="ob-step ${place}" .inert=${index !== at}><div>${isNear ? step.view() : nothing}</div></section>`;
  };

  const footer = () => {
    // Skip is offered only while the step isn't open yet. Next is emphasised once it is, unless
    // the step has a main button of its own.
    const step = flow.step();
    const isOpen = flow.isOpen();
    return html`
      <footer class="ob-foot ${flow.at() === 0 || flow.at() === last ? 'is-away' : ''}">
        <button class="btn is-quiet is-lg" ?disabled=${isFirst()} @click=${back}>${ic('left')}${tr('Назад')}</button>
        ${step.skip && !isOpen ? html`<button class="link" @click=${flow.skip}>${tr(step.skip)}</button>` : nothing}
        <button class="btn is-lg ob-next ${isOpen && !step.hasMain?.() ? 'is-main' : ''}" ?disabled=${!isOpen} @click=${flow.next}>
          ${tr('Далее')}${ic('right')}
        </button>
      </footer>`;
  };

  function draw() {
    // Callbacks and events may call this at any time; while the pages aren't shown nothing is
    // rendered.
    if (!u2.isOb()) return;
    render(
      html`
        <div class="mwin ob">
          <header class="tbar" @dblclick=${u2.titlebarDblclick}>
            <div class="brand"><svg aria-hidden="true"><use href="#mark" /></svg>MURVO</div>
            ${account.settings().welcomed ? nothing : html`<span class="tag">${tr('Первый запуск')}</span>`}<span class="grow"></span>
            ${u2.windowButtons()}
          </header>
          <main class="ob-main">${progress()}${steps.map(page)}</main>
          ${footer()}
          <canvas class="confetti" aria-hidden="true"></canvas>
        </div>`,
      obRoot,
    );
  }

  /** The control that was pressed with the mouse: it has the focus too, yet nobody has led the keyboard to it. */
  let pointed: Element | null = null;
  // A press on the icon inside a button counts as a press on that button.
  const buttonOf = (target: EventTarget | null) => (target instanceof Element ? target.closest('button') : null);
  obRoot.addEventListener('pointerdown', ({ target }) => {
    pointed = buttonOf(target);
  });

  /** Enter goes on, unless the person has gone to a control with the keyboard: then it is pressed. */
  function enter(event: KeyboardEvent) {
    if (event.key === 'Tab') pointed = null;
    // Enter that confirms an input method's text isn't a command, and on page 0 it belongs to the
    // sign-in form.
    if (event.key !== 'Enter' || event.isComposing || flow.at() === 0) return;
    if (event.target instanceof Element && event.target.matches('input, textarea')) return;
    const control = buttonOf(event.target);
    // A Back button reached with Tab is pressed by Enter as usual; the same button clicked with
    // the mouse is passed over, and Enter goes on.
    const isOwn = control && control !== pointed && !control.matches('.ob-next');
    const isRepeat = u2.isRepeat(event);
    if (isOwn && !isRepeat) return;
    // A focused "Next" would go on a second time, and a key that is held would run through all pages.
    event.preventDefault();
    if (isRepeat) return;
    if (flow.at() === last) finish();
    else flow.next();
  }

  window.addEventListener(
    'keydown',
    (event) => {
      if (!u2.isOb() || obRoot.inert) return;
      // A step that returns true has used the key. In the capture phase this runs before handlers
      // on the focused element, and stopping the event keeps it from them.
      if (!flow.step().keyDown?.(event)) return enter(event);
      event.preventDefault();
      event.stopPropagation();
    },
    { capture: true },
  );

  on('ob', (shown) => {
    draw();
    flow.show(shown);
    if (shown) focusHeading();
  });
  on('obPanel', () => {
    const state = account.state()?.state;
    // Signed out in the middle: the sign-in is cleared before its page returns. An unreachable
    // account matches neither branch, so the page stays.
    if (state === 'auth' && flow.at() > 0) {
      signIn.reset();
      flow.go(0);
    } else if (state === 'main' && flow.at() === 0 && !account.settings().welcomed) flow.go(1);
  });
  on('state', draw);
  on('lang', draw);
  engine.environment.onChange(draw);
  return { obGo: flow.go };
};
