import type { NoteRecord } from '../../shared/notes';
import { createKeptHere, type KeptHerePorts } from './kept-here';

export type NoteText = Pick<NoteRecord, 'title' | 'body'>;

export interface NoteDraft {
  /** What the service had before. */
  from: NoteText;
  text: NoteText;
  /** The service may have any of them: an answer can be lost. */
  tried: NoteText[];
}

/** What was typed into notes and is not saved yet: a quit must not cost it, nor one in the middle of an outage. */
export function createNoteDrafts(ports: KeptHerePorts) {
  const { read, write } = createKeptHere<Record<string, NoteDraft>>('notes', {}, ports);
  return {
    all: () => Object.entries(read()),
    /** In an outage a text is tried again and again: the last ones tell enough, and leave room. */
    keep: (id: string, { from, text, tried }: NoteDraft) =>
      write({ ...read(), [id]: { from, text, tried: tried.slice(-2) } }),
    drop(id: string) {
      const { [id]: dropped, ...others } = read();
      if (dropped) write(others);
    },
  };
}
