/** The text on show, and what tells an answer that it comes too late. */
export interface Result {
  text: string;
  historyId: string | null;
  app: string;
  ms: number;
  /** What it would have taken to insert it. */
  missing: string;
  /** As the system's keyboards name it. */
  pasteKey: string;
  replyTo: string;
  /** Goes up with each finished dictation. Its id in the journal may come later or never. */
  dictation: number;
  /** Goes up with each word of the main process about a dictation. */
  news: number;
}

export const createResult = (): Result => ({
  text: '',
  historyId: null,
  app: '',
  ms: 0,
  missing: '',
  pasteKey: 'Ctrl+V',
  replyTo: '',
  dictation: 0,
  news: 0,
});
