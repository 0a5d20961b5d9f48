/** What the page reads of an agent's card. */
export interface AgentCard {
  id: string;
  phase: string;
  agentName: string;
  request: string;
  text: string;
  progress: string;
  insert: string;
  approval: { approvalId: string; summary: string; detail: string } | null;
  muted: boolean;
  speaking: boolean;
  done: boolean;
  copied: boolean;
  canInsert: boolean;
  canUndo: boolean;
  undone: boolean;
  insertFailed: boolean;
  canRetry: boolean;
  error: string;
}

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;
const text = (value: unknown) => (typeof value === 'string' ? value : '');

export function readCard(told: unknown): AgentCard | null {
  if (!isRecord(told)) return null;
  const approval = isRecord(told.approval) ? told.approval : null;
  const is = (name: keyof AgentCard) => told[name] === true;
  return {
    id: String(told.id),
    phase: text(told.phase),
    agentName: text(told.agentName),
    request: text(told.request),
    text: text(told.text),
    progress: text(told.progress),
    insert: text(told.insert),
    approval: approval && {
      approvalId: String(approval.approvalId),
      summary: text(approval.summary),
      detail: text(approval.detail),
    },
    muted: is('muted'),
    speaking: is('speaking'),
    done: is('done'),
    copied: is('copied'),
    canInsert: is('canInsert'),
    canUndo: is('canUndo'),
    undone: is('undone'),
    insertFailed: is('insertFailed'),
    canRetry: is('canRetry'),
    error: text(told.error),
  };
}
