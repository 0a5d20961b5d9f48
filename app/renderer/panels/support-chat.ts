import { html, nothing, render } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { SupportMessage } from '../../shared/notes';
import type { Engine } from '../engine/engine';
import { blankView } from '../kit/blank';
import { onEnter } from '../kit/fields';
import { icon } from '../kit/icon';
import { attachmentSrc } from '../records/support';
import { createAttachmentViewer, isVideo } from './attachment-viewer';
import { refuse } from './refuse';
import { historyTime } from './times';

/** So near to its end somebody reads the newest. */
const AT_END_PX = 24;

/**
 * The conversation with the support: `element` for the window to show, `enter` on arriving there, which gives what to do on
 * leaving. It draws itself.
 */
export function createSupportChat(engine: Engine) {
  const { language, showNotice } = engine;
  const { support } = engine.records;
  const { text } = language;
  const viewer = createAttachmentViewer(language);
  const element = document.createElement('div');
  element.className = 'sp-wrap card';
  /** Pictures that could not be shown, by their message. */
  const broken = new Set<string>();
  let isAtEnd = true;
  let hasFailed = false;

  const thread = () => element.querySelector('#support-thread');
  const keepAtEnd = () => {
    if (isAtEnd) thread()?.scrollTo(0, thread()?.scrollHeight ?? 0);
  };
  function scrolled() {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = thread() ?? {};
    isAtEnd = scrollHeight - scrollTop - clientHeight < AT_END_PX;
  }

  async function read() {
    hasFailed = false;
    draw();
    const answer = await support.openSupport();
    hasFailed = !answer.ok && answer.status !== 401;
    draw();
    // Without a conversation the empty thread says so.
    if (hasFailed && support.isLoaded()) showNotice(text('spLoadFailed'), true);
  }

  async function send() {
    const sending = support.sendSupport();
    isAtEnd = true;
    keepAtEnd();
    const answer = await sending;
    if (!answer.ok && answer.status !== 401) showNotice(text('spSendFailed'), true);
  }

  async function attach() {
    const answer = await support.attachSupport(() => showNotice(text('spUploading')));
    if (answer?.ok === false) refuse(engine, answer, 'spAttachFailed');
  }

  function attachment(message: SupportMessage) {
    const { id, attachment_name: name = '' } = message;
    const isBroken = broken.has(id);
    const failed = () => {
      broken.add(id);
      draw();
    };
    const video = () => html`
      <video src=${attachmentSrc(message)} preload="metadata" .muted=${true} tabindex="-1"></video>
      <span class="att-play">${icon('play', 'lg')}</span>`;
    const picture = () => html`<img src=${attachmentSrc(message)} alt=${name} @error=${failed} />`;
    return html`
      <button class="att ${isBroken ? 'is-broken' : ''}" aria-label=${name} @click=${() => viewer.open(message)}>
        ${isBroken ? name : isVideo(message) ? video() : picture()}
      </button>`;
  }

  function bubble(message: SupportMessage) {
    const isOwn = message.sender === 'user';
    const hasAttachment = Boolean(message.attachment_url);
    return html`
      <article class="msg ${isOwn ? 'is-own' : ''}">
        <div class="bub ${hasAttachment ? 'has-att' : ''}">
          ${message.is_bot && !isOwn ? html`<span class="tag"><svg class="bot" aria-hidden="true"><use href="#mark" /></svg>Murvo</span>` : nothing}
          ${hasAttachment ? attachment(message) : nothing}
          ${message.text || !hasAttachment ? html`<p dir="auto">${message.text}</p>` : nothing}
        </div>
        <time class="num">${historyTime(message.created_at, language)}</time>
      </article>`;
  }

  const underway = (words: string) => html`
    <article class="msg is-own is-underway"><div class="bub"><p dir="auto">${words}</p></div><time>${text('spUploading')}</time></article>`;

  function composer() {
    const draft = support.draft();
    const type = ({ target }: Event) => {
      support.editDraft((target as HTMLTextAreaElement).value);
      draw();
    };
    return html`
      <div class="composer ${draft.trim() ? 'has-text' : ''}">
        <button id="support-attach" class="round" title=${text('spAttach')} aria-label=${text('spAttach')}
          ?disabled=${support.isAttaching()} @click=${attach}>${support.isAttaching() ? html`<i class="spin"></i>` : icon('paperclip')}</button>
        <div class="grows" data-text=${draft}>
          <textarea id="support-input" rows="1" maxlength="4000" dir="auto" placeholder=${text('spHint')} aria-label=${text('spHint')}
            .value=${live(draft)} @input=${type} @keydown=${(event: KeyboardEvent) => onEnter(event, send)}></textarea>
        </div>
        <button id="support-send" class="round send" title=${text('spSend')} aria-label=${text('spSend')} @click=${send}>${icon('up')}</button>
      </div>`;
  }

  function nothingThere() {
    if (support.isLoaded()) return html`<p id="support-empty" class="empty">${text('spEmpty')}</p>`;
    const lost = { kind: 'lost', text: text('spLoadFailed'), again: read } as const;
    return blankView(hasFailed ? lost : { kind: 'busy', text: text('genericLoading') }, text('genericRetry'));
  }

  function draw() {
    const messages = support.messages();
    const outgoing = support.outgoing();
    const isEmpty = messages.length + outgoing.length === 0;
    render(
      html`
        <div id="support-thread" class="thread" tabindex="-1" @scroll=${scrolled}>
          <div role="log">${repeat(messages, ({ id }) => id, bubble)} ${outgoing.map(underway)}</div>
          ${isEmpty ? nothingThere() : nothing}
        </div>
        ${composer()} ${viewer.element}`,
      element,
    );
  }

  support.onThread((keepPosition) => {
    isAtEnd ||= !keepPosition;
    draw();
    keepAtEnd();
  });
  support.onChange(draw);
  language.onChange(draw);
  draw();
  // Pictures arrive late, and the field takes room from the thread.
  const grown = new ResizeObserver(keepAtEnd);
  for (const box of element.querySelectorAll('#support-thread, #support-thread > div')) grown.observe(box);

  return {
    element,
    enter() {
      broken.clear();
      isAtEnd = true;
      draw();
      read();
      return viewer.close;
    },
    isBusy: () => support.isAttaching() || support.draft().trim() !== '',
    needsPage: support.isAttaching,
  };
}
