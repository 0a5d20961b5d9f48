import type { TemplateResult } from 'lit-html';

/** One page of the first launch. */
export interface Step {
  /** The phrase that names it in the progress line. */
  readonly name: string;
  view(): TemplateResult;
  /** Whether "Next" may go on; it always may when this is missing. */
  isOpen?(): boolean;
  /** The phrase of the link that leads past it while it is not open. */
  readonly skip?: string;
  /** It has a main action of its own now, so that "Next" is a plain button. */
  hasMain?(): boolean;
  /** When it comes up: by a move, or with the whole first launch. */
  enter?(): void;
  /** On every way out of it: a move, a sign-out, the end, the first launch being hidden. */
  leave?(): void;
  /** Goes back within the page; false when there is nothing to go back to. */
  back?(): boolean;
  /** Sees every key before the others do; true when it has used it. */
  keyDown?(event: KeyboardEvent): boolean;
}
