import { html } from 'lit-html';
import { createSupportChat } from '../../../panels/support-chat';
import { createScreen } from '../../core/screen';
import type { Join } from '../../u2';

/** A place for the conversation with the support. */
export const joinSupport: Join = (u2) => {
  const { tr } = u2;
  const chat = createSupportChat(u2.engine);
  createScreen(u2, 'support', {
    view: () => html`
      <div class="page is-column">
        <header class="head"><h1>${tr('Поддержка')}</h1></header>
        <p class="intro">${tr('Чат с нашей командой — ответим прямо здесь.')}</p>
        ${chat.element}
      </div>`,
    enter: () => [chat.enter()],
    isBusy: chat.isBusy,
    needsPage: chat.needsPage,
  });
  return {};
};
