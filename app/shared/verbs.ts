import type { PillCall, PillChoice, PillListItem, PillListKind, PillState } from './pill';

export type VerbReply<Data extends object = object> = ({ ok: true } & Data) | { ok: false; error?: string };

interface Verb<Payload extends object, Data extends object = object> {
  payload: Payload;
  reply: VerbReply<Data>;
}

type Nothing = Record<never, never>;

/** All that the pill may ask of the main process. */
export interface PillVerbs {
  hover: Verb<{ over: boolean; card: boolean; chip?: boolean }>;
  pressed: Verb<Nothing>;
  size: Verb<{ w: number; h: number; settled?: string }>;
  lists: Verb<{ kind: PillListKind }, { items: PillListItem[] }>;
  restyle: Verb<
    { kind: 'tone' | 'audience' | 'role' | 'lang'; id: string; historyId?: string | null },
    { text: string; historyId: string | null }
  >;
  'set-model': Verb<{ family: string }>;
  insert: Verb<{ text: string }>;
  copy: Verb<{ text: string }>;
  note: Verb<{ text: string; historyId?: string | null }>;
  'dict-add': Verb<{ term: string }>;
  open: Verb<Nothing>;
  accept: Verb<Nothing>;
  cancel: Verb<Nothing>;
  close: Verb<Nothing>;
  retry: Verb<Nothing>;
  toggle: Verb<Nothing>;
  menu: Verb<Nothing>;
  hub: Verb<
    Nothing,
    { muted: boolean; last: string; lang: PillChoice; tone: PillChoice; audience: PillChoice; role: PillChoice }
  >;
  set: Verb<{ kind: 'lang' | 'tone' | 'audience' | 'role'; id: string }>;
  mute: Verb<{ on: boolean }, { muted: boolean }>;
  'paste-last': Verb<Nothing>;
  'copy-last': Verb<Nothing>;
  'hide-hour': Verb<Nothing>;
  drawn: Verb<{ state: PillState; ms: number }>;
  'open-tab': Verb<{ tab: string }>;
  'calls-stop': Verb<Nothing>;
  'calls-pair': Verb<{ side: 'from' | 'to'; code: string }, { calls: PillCall }>;
  'calls-lists': Verb<Nothing, { from: PillListItem[]; to: PillListItem[]; now: { from: string; to: string } }>;
  'calls-open': Verb<Nothing>;
  'calls-dub': Verb<{ on?: boolean }, { calls: PillCall }>;
  'agent-approve': Verb<{ always?: boolean }>;
  'agent-deny': Verb<Nothing>;
  'agent-undo': Verb<Nothing>;
  'agent-retry': Verb<Nothing>;
  'agent-dismiss': Verb<Nothing>;
  'agent-mute': Verb<{ muted: boolean }, { muted?: boolean }>;
  'agent-stop-speaking': Verb<Nothing>;
  'agent-insert': Verb<Nothing>;
  'agent-copy': Verb<Nothing>;
  'agent-card': Verb<Nothing, { card: unknown; muted: boolean }>;
}

export type VerbName = keyof PillVerbs;

// A record, so that a verb missing here does not compile.
const names: Record<VerbName, true> = {
  hover: true,
  pressed: true,
  size: true,
  lists: true,
  restyle: true,
  'set-model': true,
  insert: true,
  copy: true,
  note: true,
  'dict-add': true,
  open: true,
  accept: true,
  cancel: true,
  close: true,
  retry: true,
  toggle: true,
  menu: true,
  hub: true,
  set: true,
  mute: true,
  'paste-last': true,
  'copy-last': true,
  'hide-hour': true,
  drawn: true,
  'open-tab': true,
  'calls-stop': true,
  'calls-pair': true,
  'calls-lists': true,
  'calls-open': true,
  'calls-dub': true,
  'agent-approve': true,
  'agent-deny': true,
  'agent-undo': true,
  'agent-retry': true,
  'agent-dismiss': true,
  'agent-mute': true,
  'agent-stop-speaking': true,
  'agent-insert': true,
  'agent-copy': true,
  'agent-card': true,
};

export const VERBS: ReadonlySet<string> = new Set(Object.keys(names));

export const isVerb = (name: string): name is VerbName => VERBS.has(name);
