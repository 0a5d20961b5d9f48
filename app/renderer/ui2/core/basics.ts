import { ask } from '../../kit/ask';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** Tells whether the text is on the clipboard now. */
    copyText(text: string): Promise<boolean>;
    /** Fits a field to the text in it. */
    grow(field: HTMLTextAreaElement): void;
  }
}

const FIELD_LEAST = 92;

export const joinBasics: Join<'copyText' | 'grow'> = ({ api }) => ({
  async copyText(text) {
    const answer = await ask(() => api.copyToClipboard(text));
    if (answer) return answer.ok !== false;
    return navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    );
  },
  grow(field) {
    field.style.height = '';
    field.style.height = `${Math.max(FIELD_LEAST, field.scrollHeight + 2)}px`;
  },
});
