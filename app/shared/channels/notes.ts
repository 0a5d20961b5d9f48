import type { NotePatch, NoteRecord, PickedAttachment, SupportMessage } from '../notes';
import { answers, type BodyReply, type Outcome, request } from './define';

export interface BadFile {
  badFile: true;
}

export interface PickRefused extends BadFile {
  cancelled: true;
  tooBig: true;
  size: number;
  /** The most bytes that a file of this kind may have. */
  cap: number;
}

export const notesMethods = {
  notesList: request(
    'notes-list',
    () => undefined,
    answers<BodyReply<{ notes?: NoteRecord[] }, { notes: NoteRecord[] }>>(),
  ),
  noteCreate: request(
    'note-create',
    (body: string, sourceHistoryId?: string) => ({ body, sourceHistoryId }),
    answers<Outcome<{ body: Partial<NoteRecord> }>>(),
  ),
  noteUpdate: request(
    'note-update',
    (id: string, patch: NotePatch) => ({ id, patch }),
    answers<BodyReply<Partial<NoteRecord>>>(),
  ),
  noteDelete: request('note-delete', (id: string) => ({ id }), answers<BodyReply<object>>()),
  /** Marks what it answers as seen. */
  supportThread: request(
    'support-thread',
    () => undefined,
    answers<BodyReply<{ messages?: SupportMessage[] }, { messages: SupportMessage[] }>>(),
  ),
  supportSend: request('support-send', (text: string) => ({ text }), answers<BodyReply<object>>()),
  supportUnread: request(
    'support-unread',
    () => undefined,
    answers<BodyReply<{ unread?: number }, { unread: number }>>(),
  ),
  supportPick: request('support-pick', () => undefined, answers<Outcome<PickedAttachment, PickRefused>>()),
  /** Sends the file picked last. */
  supportUpload: request(
    'support-upload',
    (caption?: string) => ({ caption }),
    answers<Outcome<{ body: object }, BadFile>>(),
  ),
  /** "solve" answers with a plan and ready messages, "enrich" with stronger wordings. */
  assist: request(
    'assist',
    (mode: 'solve' | 'enrich', text: string) => ({ mode, text }),
    answers<Outcome<{ plan?: string; messages?: string[]; variants?: string[] }>>(),
  ),
};
