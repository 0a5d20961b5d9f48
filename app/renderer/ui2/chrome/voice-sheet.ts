import { html } from 'lit-html';
import type { Join } from '../u2';

export interface VoiceRequest {
  text: string;
  /** The written language's code. */
  language?: string;
  /** The journal entry it belongs to: a voice message may be there already. */
  historyId?: string;
}

/** Makes, plays and saves a voice message in the place it is given. */
export interface VoiceCardMaker {
  mount(host: HTMLElement, request: VoiceRequest): void;
  close(host: HTMLElement): void;
}

declare module '../u2' {
  interface U2 {
    openVoice(request: VoiceRequest): void;
    /** Whoever can make voice messages says so here. */
    setVoiceCard(maker: VoiceCardMaker): void;
  }
}

export const joinVoiceSheet: Join<'openVoice' | 'setVoiceCard'> = ({ tr, toast, makeSheet }) => {
  let maker: VoiceCardMaker | null = null;
  const host = document.createElement('div');

  const sheet = makeSheet({
    id: 'u2-voice',
    label: () => tr('Голосовое'),
    title: () => tr('Голосовое вашим голосом'),
    view: () => html`<div class="sheet-body">${host}</div>`,
    whenClosed: () => maker?.close(host),
  });

  return {
    setVoiceCard(next) {
      maker = next;
    },
    openVoice(request) {
      if (!maker) return toast(tr('Голосовые сейчас недоступны'), null, 'err');
      sheet.open();
      maker.mount(host, request);
    },
  };
};
