import { isRecord } from '../core/records';

/** What the service tells of the person's agents: of one turn, of a thread, or of an agent itself. */
export interface RelayEvent {
  readonly type: string;
  readonly connectionId: string | null;
  readonly threadId: string | null;
  readonly turnId: string | null;
  readonly data: Readonly<Record<string, unknown>>;
}

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export const eventsIn = (list: unknown): RelayEvent[] =>
  (Array.isArray(list) ? list : []).filter(isRecord).map(({ type, connection_id, thread_id, turn_id, data }) => ({
    type: textOf(type),
    connectionId: textOf(connection_id) || null,
    threadId: textOf(thread_id) || null,
    turnId: textOf(turn_id) || null,
    data: isRecord(data) ? data : {},
  }));
