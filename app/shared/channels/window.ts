import type { PageError } from '../records';
import { answers, type Outcome, oneWay, request } from './define';

export const windowMethods = {
  minimize: request('window-minimize', () => undefined, answers<Outcome>()),
  toggleMaximise: request('window-toggle-maximise', () => undefined, answers<void>()),
  titlebarDoubleClick: request('window-titlebar-dblclick', () => undefined, answers<Outcome<{ action: string }>>()),
  /** By so many pixels at most; false when there is no room. */
  windowGrow: request('window-grow', (extra: number) => ({ extra }), answers<boolean>()),
  windowUngrow: request('window-ungrow', () => undefined, answers<void>()),
  windowWide: request('window-wide', (on: boolean) => ({ on }), answers<boolean>()),
  close: request('window-close', () => undefined, answers<Outcome>()),
  quit: request('app-quit', () => undefined, answers<Outcome>()),
  openExternal: request('open-external', (url: string) => url, answers<Outcome>()),
  /** The first screen stands: there is something to see. */
  windowDrawn: oneWay('window-drawn', () => undefined),
  /** Whether a key that is pressed in this window would write somewhere. */
  caretIsHere: oneWay('caret-is-here', (isHere: boolean) => isHere),
  reportError: oneWay('renderer-error', (info: PageError) => info),
};
