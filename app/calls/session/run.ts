import type { HeardLine } from '../../shared/calls';
import type { Heard, PieceLine } from '../hearing/sentences';
import type { Capture } from '../sound/capture';
import type { CallLook, CloudCall } from './parts';

/**
 * One call, with everything that belongs to it alone: an answer that comes late finds its own call and no other. Each
 * part is made at the call's start with `() => CallRun`, which is to be called only once the call runs.
 */
export interface CallRun {
  /** Its name in the log of calls. */
  readonly id: string;
  /** Counts the calls since the program's start. */
  readonly session: number;
  /** Whoever it began with is signed in now. Nothing of it goes to the service in another name. */
  isTheirs(): boolean;
  /** Its sound, and what is cut from it. */
  readonly capture: Capture;
  /** False once it was stopped. Its last words may still be heard then, and belong to it. */
  isOn(): boolean;
  /** The window and the pill show this one: until the next call begins. */
  isShown(): boolean;
  /** A line as it was heard, or as it was heard again: into the record, onto the screens, to the translator. */
  lineOut(line: HeardLine): void;
  /** What the service heard, by line, until the line's translation is shown. */
  readonly results: Map<HeardLine['id'], CloudResult>;
  /** The language that a model for all languages hears the call in; empty while the fast one knows it. */
  earSwitch(): string;
  /** The one that the last translated line was in; empty: none yet. */
  otherLang(): string;
  readonly language: CallLanguage;
  readonly cloud: CloudCall;
  readonly look: CallLook;
}

export type CloudResult = Pick<Heard<unknown>, 'text' | 'lang' | 'translation' | 'ms'> & {
  /** It was put right after the call's language had settled: kept for the voice that may still wait for it. */
  fixed?: true;
};

/** Which language the service hears the call in. While the person leaves that open, its lines decide together. */
export interface CallLanguage {
  /** What the lines have settled on; empty: nothing yet. */
  settled(): string;
  /** To be told with each piece: the one that the person named, or the settled one; else "auto". */
  toName(): string;
  /** A line's sound goes out; `apart`: the line that it was heard together with before, which brought nothing. */
  hears(id: number, apart?: number): void;
  /**
   * An answer to sound that went out as "auto". "again": the call has settled meanwhile, and the sound has to be heard
   * once more in that language, without an id. "guessed": its language is only a guess.
   */
  answered(answer: Heard<unknown>, seconds: number, id?: number): 'again' | 'guessed' | 'stands';
  /** Every finished piece, once its line is known. */
  heard(line: PieceLine<unknown>, seconds: number): void;
  /** The person has named another one, or leaves it open again. */
  chosen(): void;
  /** The call is over: its first lines, whose sound was kept, are not heard again. */
  end(): void;
  /** Whether a line may be read aloud; `guessed`: as `answered` told of it. */
  mayVoice(line: { id: number; lang: string; guessed: boolean }): boolean;
}
