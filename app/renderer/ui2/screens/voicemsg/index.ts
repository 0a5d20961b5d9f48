import { html } from 'lit-html';
import { createVoiceMessages } from '../../../panels/voice-messages';
import { createScreen } from '../../core/screen';
import type { Join } from '../../u2';

/** A place for texts as voice messages; people come here from the voice's own screen. */
export const joinVoiceMessages: Join = (u2) => {
  const { tr } = u2;
  const messages = createVoiceMessages(u2.engine);
  createScreen(u2, 'voicemsg', {
    view: () => html`
      <div class="page is-column is-voicemsg">
        <header class="head">
          <button class="btn is-quiet back" @click=${() => u2.show('voice')}>${u2.ic('left')}${tr('Голос')}</button>
          <h1>${tr('Голосовые вашим голосом')}</h1>
        </header>
        <p class="intro">${tr('Текст уходит голосовым сообщением — звучит как вы, даже на другом языке.')}</p>
        ${messages.element}
      </div>`,
    enter: () => [messages.enter()],
    refresh: messages.read,
    isBusy: messages.isBusy,
    needsPage: messages.needsPage,
  });
  return {};
};
