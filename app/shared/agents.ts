export type AgentPhase =
  | 'listening'
  | 'sending'
  | 'thinking'
  | 'waiting'
  | 'answering'
  | 'answered'
  | 'inserting'
  | 'inserted'
  | 'offline'
  | 'failed'
  | 'approval';

/** One request to an agent, from the call name to the end of its answer. */
export interface AgentCard {
  id: string;
  phase: AgentPhase;
  connectionId: string | null;
  agentName: string;
  request: string;
  text: string;
  progress: string | null;
  /** What the agent wrote for the field that the person dictated into. */
  insert: string | null;
  canInsert: boolean;
  canUndo: boolean;
  undone: boolean;
  approval: { approvalId: string; summary: string; detail: string; expiresAt: unknown } | null;
  error: string | null;
  speaking: boolean;
  canRetry: boolean;
  target: 'field' | 'window';
  dictatedApp: string;
  turnId: string | null;
  threadId: string | null;
  language: string | null;
  done: boolean;
  at: number;
  muted: boolean;
  copied?: boolean;
  insertFailed?: boolean;
}

export interface AgentRecord {
  id: string;
  name: string;
  kind: string;
  primary: boolean;
  online: boolean;
  callName: string | null;
  answersAsMurvo: boolean;
}

export interface AgentsSnapshot {
  available?: boolean | null;
  /** Not known before the list was read. */
  enabled?: boolean | null;
  /** The service judges call names, so that this computer may too. */
  callNames?: boolean;
  murvoAgentId?: string | null;
  agents?: AgentRecord[];
}

/** What became of something that a card was told to do. */
export type AgentReply = { ok: true; muted?: boolean } | { ok: false; error?: string };

/** A sentence of an answer that the page is to play: a file of the agent's voice, or text for the page's own. */
export interface AgentSpeech {
  turnId?: string;
  file?: string;
  text?: string;
  language?: string | null;
  reason?: string;
  last?: boolean;
  gen?: number;
}
