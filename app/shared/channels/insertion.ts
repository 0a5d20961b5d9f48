import type { HistoryApp, InsertIntoReply, PasteTarget } from '../records';
import { answers, type Outcome, request } from './define';

export const insertionMethods = {
  insertText: request('insert-text', (text: string) => text, answers<Outcome>()),
  listWindows: request(
    'windows-list',
    () => undefined,
    answers<{ ok: boolean; reason?: 'unsupported' | 'failed'; windows: PasteTarget[] }>(),
  ),
  insertInto: request('insert-into', (wid: string, text: string) => ({ wid, text }), answers<InsertIntoReply>()),
  /** `apps` by journal id, `icons` by an app's `cls`. */
  historyApps: request(
    'history-apps',
    () => undefined,
    answers<{ ok: true; apps: Record<string, HistoryApp>; icons: Record<string, string | null> }>(),
  ),
  shareText: request('share-text', (text: string) => text, answers<Outcome>()),
  copyToClipboard: request('clipboard-write', (text: string) => text, answers<Outcome>()),
  clipboardRecent: request('clipboard-recent', () => undefined, answers<string[]>()),
  clipboardForget: request('clipboard-forget', () => undefined, answers<boolean>()),
};
