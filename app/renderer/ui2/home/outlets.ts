import type { ResultRecord } from '../../engine/home';
import { ask } from '../../kit/ask';
import type { U2 } from '../core';

/** What later modules of the window give. */
interface Given {
  pastePick?(anchor: HTMLElement, text: string): unknown;
  openVoice?(request: { text: string; language?: string; historyId?: string }): void;
}

const FIELD_THERE_MS = 120;

/** Where the home sends a text, or the person. */
export function createOutlets(u2: U2 & Given) {
  return {
    async insert(anchor: HTMLElement, text: string) {
      if (u2.pastePick) return void u2.pastePick(anchor, text);
      const answer = await ask(() => u2.api.insertText(text));
      if (!answer?.ok) u2.toast(answer?.message || u2.tr('Не получилось'), null, 'err');
    },

    speak(text: string, { to, id }: ResultRecord) {
      const language = to === 'AUTO' ? '' : to.toLowerCase();
      u2.openVoice?.({ text, ...(language && { language }), ...(id && { historyId: id }) });
    },

    /** The screen of words, at the field for a new one. */
    openWords(field: string) {
      u2.show('words');
      setTimeout(() => {
        const element = document.getElementById(field);
        element?.scrollIntoView({ block: 'center' });
        element?.focus();
      }, FIELD_THERE_MS);
    },
  };
}
