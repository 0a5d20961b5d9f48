import type { NoteRecord } from '../../shared/notes';

export type NoteText = Pick<NoteRecord, 'title' | 'body'>;

export interface NoteDraft {
  /** What the service had before. */
  from: NoteText;
  text: NoteText;
}

export interface NoteDraftsPorts {
  /** Whose notes they are. */
  email(): string;
  storage: Pick<Storage, 'getItem' | 'setItem'>;
}

/** What was typed into notes and is not saved yet: a quit must not cost it, nor one in the middle of an outage. */
export function createNoteDrafts({ email, storage }: NoteDraftsPorts) {
  const key = () => `murvo.notes.v1:${email()}`;

  function read(): Record<string, NoteDraft> {
    try {
      return JSON.parse(storage.getItem(key()) ?? '') ?? {};
    } catch {
      return {};
    }
  }

  function write(drafts: Record<string, NoteDraft>) {
    try {
      storage.setItem(key(), JSON.stringify(drafts));
    } catch {
      // No room: the text is still on its way to the service.
    }
  }

  return {
    all: () => Object.entries(read()),
    keep: (id: string, { from, text }: NoteDraft) => write({ ...read(), [id]: { from, text } }),
    drop(id: string) {
      const { [id]: dropped, ...others } = read();
      if (dropped) write(others);
    },
  };
}
