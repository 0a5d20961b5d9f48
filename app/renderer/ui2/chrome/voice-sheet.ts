/*
 * Opens a sheet around one lasting host element, into which a voice card is mounted anew at each
 * opening.
 */
import { html } from 'lit-html';
import { mountVoiceCard, type VoiceCardOptions } from '../../panels/voice-card';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** Makes a voice message of a text, in a sheet over whatever is on view. */
    openVoice(options: VoiceCardOptions): void;
  }
}

export const joinVoiceSheet: Join<'openVoice'> = ({ engine, tr, makeSheet }) => {
  const host = document.createElement('div');
  // Does nothing until a card is mounted. Afterwards it can run twice for the same card: when the
  // sheet closes and at the next opening.
  let close = () => {};

  const sheet = makeSheet({
    id: 'u2-voice',
    label: () => tr('Голосовое'),
    title: () => tr('Голосовое вашим голосом'),
    view: () => html`<div class="sheet-body">${host}</div>`,
    whenClosed: () => close(),
  });

  return {
    openVoice(options) {
      close();
      sheet.open();
      close = mountVoiceCard(engine, host, options);
    },
  };
};
