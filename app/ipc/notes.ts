import { isRecord } from '../core/records';
import type { ApiClient } from '../service/api-client';
import type { AuthedCall } from '../service/replies';
import type { RequestHandlers } from '../shared/channels';
import type { NoteRecord, SupportMessage } from '../shared/notes';
import type { AccountRequest } from './account-request';
import { pathId, text, trimmed } from './clean';

export interface NotesPorts {
  authedCall: AuthedCall;
  accountRequest: AccountRequest;
  apiClient: ApiClient;
}

type NotesChannels =
  'notes-list' | 'note-create' | 'note-update' | 'note-delete' | 'support-thread' | 'support-send' | 'support-unread';

const NO_SUCH_NOTE = { ok: false, status: 0, message: 'no such note' } as const;

export function notesHandlers(ports: NotesPorts): Pick<RequestHandlers, NotesChannels> {
  const { authedCall, accountRequest, apiClient } = ports;
  return {
    'notes-list': () => authedCall<{ notes?: NoteRecord[] }, { notes: NoteRecord[] }>(apiClient.notes, { notes: [] }),
    'note-create': ({ body, sourceHistoryId }) => {
      const source = trimmed(sourceHistoryId);
      const note = { title: '', body: text(body), ...(source && { source_history_id: source }) };
      return accountRequest(
        async (base, token) => {
          const made = await apiClient.noteCreate(base, token, note);
          return { ok: true, body: isRecord(made) ? made : {} };
        },
        { failed: 'note create failed', signsOut: false },
      );
    },
    'note-update': async ({ id, patch }) => {
      const note = pathId(id);
      if (!note) return NO_SUCH_NOTE;
      return authedCall((base, token) => apiClient.noteUpdate(base, token, note, isRecord(patch) ? patch : {}), {});
    },
    'note-delete': async ({ id }) => {
      const note = pathId(id);
      if (!note) return NO_SUCH_NOTE;
      return authedCall((base, token) => apiClient.noteDelete(base, token, note), {});
    },

    'support-thread': () =>
      authedCall<{ messages?: SupportMessage[] }, { messages: SupportMessage[] }>(apiClient.supportThread, {
        messages: [],
      }),
    'support-send': (asked) => authedCall((base, token) => apiClient.supportSend(base, token, text(asked.text)), {}),
    'support-unread': () => authedCall<{ unread?: number }, { unread: number }>(apiClient.supportUnread, { unread: 0 }),
  };
}
