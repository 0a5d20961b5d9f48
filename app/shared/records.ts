/** A role, a person or another choice that the service knows by id. */
export interface NamedChoice {
  id: string;
  name: string;
  title?: string;
  note?: string;
}

export interface ModelFamilies {
  families: NamedChoice[];
  selected: string | null;
}

/** The application that a text went into: its name, colour, letter and window class. */
export interface AppTag {
  name: string;
  c?: string;
  l?: string;
  cls?: string;
  icon?: string;
}

/** An open window, or on macOS a program, that a text can be sent to. */
export interface PasteTarget {
  /** The window's id, or the program's serial number. */
  wid: string;
  bundle?: string;
  app: string;
  color: string;
  letter: string;
  title: string;
  terminal: boolean;
  icon?: string;
}

export interface InsertIntoReply {
  ok: boolean;
  /** Empty on success. */
  error: string;
  app?: string;
  title?: string;
  ms?: number;
}

/** Where a dictation went, and how long it took. */
export interface HistoryApp extends Partial<AppTag> {
  ear?: 'cloud' | 'local';
  ms?: number;
  earMs?: number;
  writerMs?: number;
}

export interface PageError {
  message: string;
  where?: string;
  stack?: string;
}
