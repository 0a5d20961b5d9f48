import type { CallLine, CallMark, CallQA, CallSummary, HeardLine, LineTranslation } from '../../shared/calls';
import type { CallsLog } from '..';
import type { CallFix } from '../hearing/second-hearing';

/** Every call, written down on this computer alone. What comes for a call that is long over goes nowhere: null, or false. */
export interface CallLog extends CallsLog {
  /** Gives the new call's name. */
  begin(languages: { from: string; to: string }): string;
  /** A finished line. Gives why it matters. */
  line(line: HeardLine, call: string): CallMark[] | null;
  trans(translation: LineTranslation, call: string): CallMark[] | null;
  /** What a stretch of lines says now. Gives each new line's marks. */
  fix(call: string, ids: readonly number[], fix: Pick<CallFix, 'live' | 'parts'>): CallMark[][] | null;
  /** Its last words may still come for a while. */
  end(call: string): void;
  setSummary(call: string, summary: CallSummary): boolean;
  addQA(call: string, qa: CallQA): boolean;
  /** The service's words about a moment. Gives the line that has them now. */
  aiMark(call: string, at: number, text: string): CallLine | null;
  /** At the quit. */
  flush(): void;
}
