import type { NotePatch } from '../records';
import { type Answer, answers, request } from './define';

export const notesMethods = {
  notesList: request('notes-list', () => undefined, answers<Answer>()),
  noteCreate: request(
    'note-create',
    (body: string, sourceHistoryId?: string) => ({ body, sourceHistoryId }),
    answers<Answer>(),
  ),
  noteUpdate: request('note-update', (id: string, patch: NotePatch) => ({ id, patch }), answers<Answer>()),
  noteDelete: request('note-delete', (id: string) => ({ id }), answers<Answer>()),
  supportThread: request('support-thread', () => undefined, answers<Answer>()),
  supportSend: request('support-send', (text: string) => ({ text }), answers<Answer>()),
  supportUnread: request('support-unread', () => undefined, answers<Answer>()),
  supportPick: request('support-pick', () => undefined, answers<Answer>()),
  supportUpload: request('support-upload', (caption?: string) => ({ caption }), answers<Answer>()),
  assist: request('assist', (mode: string, text: string) => ({ mode, text }), answers<Answer>()),
};
