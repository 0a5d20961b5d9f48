import { html, nothing, render } from 'lit-html';
import type { Join } from '../core';

export interface ToastAction {
  label: string;
  run(): void;
}

declare module '../core' {
  interface U2 {
    /** The window's one toast; a new one takes the place of the last. */
    toast(text: string, action?: ToastAction | null, kind?: 'err'): void;
  }
}

const SHOWN_MS = 2400;
const SHOWN_WITH_ACTION_MS = 5200;

export const joinToast: Join<'toast'> = ({ engine, root, ic }) => {
  const box = document.createElement('div');
  root.append(box);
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
        <div id="toast" class="toast" role=${kind ? 'alert' : 'status'}>
          ${ic(kind ? 'alert' : 'check', 'sm')}
          <span id="toast-t">${text}</span>
          ${action ? html`<button id="toast-act" @click=${press}>${action.label}</button>` : nothing}
        </div>`,
      box,
    );
    timer = setTimeout(hide, action ? SHOWN_WITH_ACTION_MS : SHOWN_MS);
  }

  engine.showNotice = (text, isError) => toast(text, null, isError ? 'err' : undefined);
  return { toast };
};
