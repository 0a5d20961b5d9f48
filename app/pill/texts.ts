/*
 * Prepares the words and key signs that the pill's page gets ready-made. Two tables pair the names
 * of the page's strings with text keys, and one helper runs a table through the caller's t, so
 * another language only takes another call. The shortcut part stands apart from them: it turns an
 * accelerator into macOS signs and decides whether those signs or fn are named.
 */
import type { AgentStrings, PillStrings } from '../shared/pill';
import type { TextKey } from '../texts';

/**
 * The agent field holds an object, so it has a table of its own. A new field in PillStrings does
 * not compile until it has a text key here.
 */
type Labels = Record<Exclude<keyof PillStrings, 'agent'>, TextKey>;

const LABELS: Labels = {
  role: 'resultRoleLabel',
  tone: 'resultToneLabel',
  audience: 'resultAudienceLabel',
  model: 'modelLabel',
  clip: 'clipLabel',
  word: 'addWord',
  insert: 'resultInsert',
  copy: 'resultCopy',
  note: 'notesKeep',
  open: 'hudOpen',
  back: 'back',
  close: 'close',
  retry: 'genericRetry',
  writing: 'hudWriting',
  rewriting: 'hudRewriting',
  pickWord: 'hudPickWord',
  failed: 'hudFailed',
  nothingYet: 'hudNothingYet',
};

const AGENT_LABELS: Record<keyof AgentStrings, TextKey> = {
  listening: 'agentListening',
  sending: 'agentSending',
  thinking: 'agentThinking',
  waiting: 'agentWaiting',
  answering: 'agentAnswering',
  speaking: 'agentSpeaking',
  answered: 'agentAnswered',
  inserting: 'agentInserting',
  inserted: 'agentInserted',
  copied: 'agentCopied',
  held: 'agentHeld',
  insert: 'agentInsert',
  copy: 'agentCopy',
  notInserted: 'agentNotInserted',
  undone: 'agentUndone',
  offline: 'agentOffline',
  retry: 'agentRetry',
  approvalTitle: 'agentApprovalTitle',
  approve: 'agentApprove',
  decline: 'agentDecline',
  approvalGone: 'agentApprovalGone',
  undo: 'agentUndo',
  undoFocus: 'agentUndoFocus',
  undoFailed: 'agentUndoFailed',
  failed: 'agentFailed',
  unreachable: 'agentUnreachable',
  timeout: 'agentTimeout',
  noSpeech: 'agentNoSpeech',
  stop: 'agentStop',
  mute: 'agentMute',
  unmute: 'agentUnmute',
};

/**
 * Object.fromEntries forgets the names. The cast gives them back, and it holds because the Record
 * type demands a key for each name.
 */
const translate = <Name extends string>(labels: Record<Name, TextKey>, t: (key: string) => string) =>
  Object.fromEntries(Object.entries<TextKey>(labels).map(([name, key]) => [name, t(key)])) as Record<Name, string>;

/** Every label of the pill, which can look nothing up by itself. */
export const hudStrings = (t: (key: string) => string): PillStrings => ({
  ...translate(LABELS, t),
  agent: translate(AGENT_LABELS, t),
});

const MAC_MODIFIERS: readonly (readonly [glyph: string, ...names: string[]])[] = [
  ['⌃', 'control', 'ctrl'],
  ['⌥', 'alt', 'option'],
  ['⇧', 'shift'],
  ['⌘', 'command', 'cmd', 'commandorcontrol', 'cmdorctrl', 'super', 'meta'],
];

/** An accelerator as macOS writes it: "⌃⇧Space". The window has signs for keys too. */
export function macKeyLabel(accelerator: string): string {
  // An empty part turns into [] and so disappears: "Ctrl++A" gives "Ctrl" and "A".
  const parts = accelerator.split('+').flatMap((part) => part.trim() || []);
  const glyphOf = (part: string) => MAC_MODIFIERS.find(([, ...names]) => names.includes(part.toLowerCase()))?.[0];
  const held = new Set(parts.map(glyphOf));
  // Walking the table, not the parts, fixes the order and drops repeats: "Cmd+Shift+Control+Space"
  // becomes "⌃⇧⌘Space".
  const modifiers = MAC_MODIFIERS.flatMap(([glyph]) => (held.has(glyph) ? glyph : []));
  return [...modifiers, ...parts.filter((part) => !glyphOf(part))].join('');
}

export interface TriggerKeys {
  globalShortcut: string;
  pushToTalk: boolean;
  /** The system's own push-to-talk key is being listened to. */
  pushToTalkRuns: boolean;
}

/** While it works, holding fn is the gesture that the pill names. The page has its own label for a mouse button. */
export function hudMacKeys({ globalShortcut, pushToTalk, pushToTalkRuns }: TriggerKeys) {
  const label = /^mouse\d$/i.test(globalShortcut) ? '' : macKeyLabel(globalShortcut);
  // Both flags are needed: when push-to-talk is chosen but its key is not being listened to, the
  // shortcut is still named.
  const keyLabel = pushToTalk && pushToTalkRuns ? 'fn' : label;
  return { keyLabel, pasteKey: '⌘V' };
}
