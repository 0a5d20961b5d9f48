import { html, nothing } from 'lit-html';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** A yes-or-no question; closing it in any other way is a no. */
    confirm(title: string, yes?: string, detail?: string): Promise<boolean>;
  }
}

export const joinConfirm: Join<'confirm'> = ({ engine, tr, makeSheet }) => {
  let question = { title: '', yes: '', detail: '' };
  let answer: ((yes: boolean) => void) | null = null;

  function finish(yes: boolean) {
    const waiting = answer;
    answer = null;
    sheet.close();
    waiting?.(yes);
  }

  const sheet = makeSheet({
    id: 'u2-confirm',
    classes: 'is-ask',
    whenClosed: () => finish(false),
    view: () => html`
      <h2 id="u2-confirm-title">${question.title}</h2>
      ${question.detail ? html`<p class="dim">${question.detail}</p>` : nothing}
      <div class="sheet-acts">
        <button id="u2-confirm-no" class="btn" autofocus @click=${() => finish(false)}>${tr('Отмена')}</button>
        <button id="u2-confirm-yes" class="btn is-main" @click=${() => finish(true)}>${question.yes || tr('Да')}</button>
      </div>`,
  });

  function confirm(title: string, yes = '', detail = ''): Promise<boolean> {
    finish(false);
    return new Promise((resolve) => {
      question = { title, yes, detail };
      answer = resolve;
      sheet.open();
    });
  }

  engine.notices.onQuestion(({ title, body, confirm: yes }, reply) => void confirm(title, yes, body).then(reply));
  return { confirm };
};
