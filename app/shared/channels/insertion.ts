import type { AppTag, OpenWindow } from '../records';
import { answers, type Reply, request } from './define';

export const insertionMethods = {
  insertText: request('insert-text', (text: string) => text, answers<Reply>()),
  listWindows: request(
    'windows-list',
    () => undefined,
    answers<{ ok: boolean; reason?: 'unsupported' | 'failed'; windows: OpenWindow[] }>(),
  ),
  insertInto: request('insert-into', (wid: string, text: string) => ({ wid, text }), answers<Reply>()),
  historyApps: request('history-apps', () => undefined, answers<Record<string, AppTag>>()),
  shareText: request('share-text', (text: string) => text, answers<Reply>()),
  copyToClipboard: request('clipboard-write', (text: string) => text, answers<Reply>()),
  clipboardRecent: request('clipboard-recent', () => undefined, answers<string[]>()),
  clipboardForget: request('clipboard-forget', () => undefined, answers<boolean>()),
};
