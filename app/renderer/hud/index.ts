import type { HudBridge } from '../../shared/channels';
import type { PillStateMessage } from '../../shared/pill';

declare const hud: HudBridge;

const pill = document.querySelector<HTMLElement>('#pill') ?? document.body;

/** What each state says until the pill has its own drawings. */
function wordsFor(message: PillStateMessage): string {
  switch (message.state) {
    case 'recording':
      return message.strings.agent.listening;
    case 'processing':
      return message.busy ?? message.strings.writing;
    case 'done':
      return message.text;
    case 'error':
      return message.error;
    case 'notice':
      return message.notice;
    default:
      return '';
  }
}

hud.onState((message) => {
  document.body.style.opacity = 'parked' in message ? '0' : '1';
  if (!('strings' in message)) return;
  pill.textContent = wordsFor(message);
  const { width, height } = pill.getBoundingClientRect();
  void hud.call('size', { w: Math.ceil(width), h: Math.ceil(height) });
});
pill.onclick = () => void hud.call('toggle');
