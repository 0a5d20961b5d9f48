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

export interface OpenWindow {
  wid: string;
  title: string;
  app: string;
  icon?: string;
}

export interface NotePatch {
  title?: string;
  body?: string;
  pinned?: boolean;
}

export interface PageError {
  message: string;
  where?: string;
  stack?: string;
}
