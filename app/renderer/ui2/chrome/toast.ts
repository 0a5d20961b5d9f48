import { html, nothing, render } from 'lit-html';
import { reasonOf } from '../../kit/reason';
import type { Join } from '../u2';

export interface ToastAction {
  label: string;
  run(): void;
}

declare module '../u2' {
  interface U2 {
    /** The window's one toast; a new one takes the place of the last. */
    toast(text: string, action?: ToastAction | null, kind?: 'err'): void;
    /** Why something did not work, or `otherwise` when the answer has no words for it. Who is signed out sees that anyway. */
    complain(answer: Refused | null | undefined, otherwise: string): void;
  }
}

interface Refused {
  ok?: boolean;
  status?: number;
  message?: string;
}

const SIGNED_OUT = 401;

const SHOWN_MS = 2400;
const SHOWN_WITH_ACTION_MS = 5200;
/** A long one takes its time to be read. */
const SHOWN_A_LETTER_MS = 60;

export const joinToast: Join<'toast' | 'complain'> = (u2) => {
  const { engine, overlay, ic, emit } = u2;
  // Always there: what appears together with its region is not read out.
  const box = document.createElement('div');
  box.setAttribute('role', 'status');
  overlay.append(box);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function hide() {
    clearTimeout(timer);
    render(nothing, box);
  }

  function toast(text: string, action?: ToastAction | null, kind?: 'err') {
    hide();
    const press = () => {
      hide();
      action?.run();
    };
    render(
      html`
        <div id="toast" class="toast ${kind ? 'is-err' : ''}">
          ${ic(kind ? 'alert' : 'check', 'sm')}
          <span id="toast-t" dir="auto">${text}</span>
          ${action ? html`<button id="toast-act" @click=${press}>${action.label}</button>` : nothing}
        </div>`,
      box,
    );
    const least = action ? SHOWN_WITH_ACTION_MS : SHOWN_MS;
    timer = setTimeout(hide, Math.max(least, text.length * SHOWN_A_LETTER_MS));
  }

  /** The line under the wave is covered by everything but the resting home, and by every sheet. */
  const homeCanTell = () =>
    u2.isActive() &&
    !u2.root.inert &&
    u2.screen() === 'home' &&
    engine.home.homeState() === 'idle' &&
    !document.querySelector('#home.is-type');

  engine.notices.onNotice((text, isError) => {
    if (!isError) return toast(text);
    // It speaks of the recording that begins right now, which would wipe the line away.
    if (text === engine.language.text('micPreferredGone')) return toast(text, null, 'err');
    // What raised it often changes the home in the same breath.
    setTimeout(() => (homeCanTell() ? emit('homeNotice', text) : toast(text, null, 'err')));
  });
  return {
    toast,
    complain(answer, otherwise) {
      if (answer?.status !== SIGNED_OUT) toast(reasonOf(answer, otherwise), null, 'err');
    },
  };
};
