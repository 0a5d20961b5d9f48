/*
 * Copies text through the main process, with the browser's clipboard as a fallback when no answer
 * comes. An explicit `ok: false` is final and does not reach the fallback.
 */
import { ask } from '../../kit/ask';
import type { Join } from '../u2';

declare module '../u2' {
  interface U2 {
    /** Tells whether the text is on the clipboard now. */
    copyText(text: string): Promise<boolean>;
  }
}

export const joinBasics: Join<'copyText'> = ({ api }) => ({
  async copyText(text) {
    const answer = await ask(() => api.copyToClipboard(text));
    if (answer) return answer.ok !== false;
    return navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    );
  },
});
