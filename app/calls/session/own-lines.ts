import type { CallMark } from '../../shared/calls';
import type { CallLog } from '../log/log';

export interface OwnLine {
  at: number;
  end: number;
  text: string;
  /** What the others heard. */
  trans?: string;
}

export type OwnLines = ReturnType<typeof createOwnLines>;

/** The person's own lines in the records of the calls, counted over the run: from replies, and from the microphone. */
export function createOwnLines(callsLog: () => Pick<CallLog, 'line' | 'trans'>) {
  let count = 0;

  return {
    keep(call: string, { trans, ...said }: OwnLine): { id: string; number: number; mark: CallMark[] } {
      count += 1;
      const id = `me${count}`;
      const mark = callsLog().line({ ...said, id, draft: false, me: true }, call) ?? [];
      if (trans !== undefined) callsLog().trans({ id, text: trans }, call);
      return { id, number: count, mark };
    },
  };
}
