import { mountVoiceCard, type VoiceCardOptions } from '../panels/voice-card';
import type { Sheet } from './sheet';

/** A place under a text for its voice message, which a button opens and closes. */
export function createCardPlace({ engine }: Sheet) {
  const host = document.createElement('div');
  let unmount: (() => void) | null = null;

  function close() {
    unmount?.();
    unmount = null;
  }

  function open(options: VoiceCardOptions) {
    close();
    unmount = mountVoiceCard(engine, host, options);
  }

  return {
    host,
    open,
    close,
    toggle(options: VoiceCardOptions) {
      if (unmount) close();
      else if (options.text().trim()) open(options);
    },
  };
}
