export interface NoteRecord {
  id: string;
  title: string;
  body: string;
  pinned: boolean;
  created_at: string;
  updated_at: string;
  /** The dictation it was kept from. */
  source_history_id?: string;
}

/** Only what has changed: a field sent empty is cleared. */
export type NotePatch = Partial<Pick<NoteRecord, 'title' | 'body' | 'pinned'>>;

export interface SupportMessage {
  id: string;
  /** "user" for the person's own messages. */
  sender: string;
  is_bot?: boolean;
  /** May be empty under an attachment. */
  text: string;
  created_at: string;
  attachment_url?: string;
  attachment_mime?: string;
  attachment_name?: string;
}

/** A photo or clip that the main process holds for sending. */
export interface PickedAttachment {
  name: string;
  mime: string;
  size: number;
  video: boolean;
}
