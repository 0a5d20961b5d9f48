import { html, nothing, render } from 'lit-html';
import type { SupportMessage } from '../../shared/notes';
import type { Engine } from '../engine/engine';
import { icon } from '../kit/icon';
import { attachmentSrc } from '../records/support';

export const isVideo = ({ attachment_mime }: SupportMessage) => attachment_mime?.startsWith('video/') === true;

/** A photo or clip over the whole window. */
export function createAttachmentViewer({ text }: Engine['language']) {
  const element = document.createElement('dialog');
  element.id = 'support-viewer';
  element.className = 'viewer';

  const close = () => element.close();
  element.addEventListener('click', ({ target }) => void (target === element && close()));
  element.addEventListener('close', () => {
    // Taken out of the page alone, a clip would play and load on.
    const video = element.querySelector('video');
    video?.pause();
    video?.removeAttribute('src');
    video?.load();
    render(nothing, element);
  });

  return {
    element,
    close,
    open(message: SupportMessage) {
      const address = attachmentSrc(message);
      const content = isVideo(message)
        ? html`<video src=${address} controls autoplay></video>`
        : html`<img src=${address} alt=${message.attachment_name ?? ''} />`;
      render(
        html`${content}<button class="round" title=${text('close')} aria-label=${text('close')} @click=${close}>${icon('x')}</button>`,
        element,
      );
      if (!element.open) element.showModal();
    },
  };
}
