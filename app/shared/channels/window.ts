import type { PageError } from '../records';
import { type Answer, answers, oneWay, request } from './define';

export const windowMethods = {
  minimize: request('window-minimize', () => undefined, answers<Answer>()),
  toggleMaximise: request('window-toggle-maximise', () => undefined, answers<Answer>()),
  titlebarDoubleClick: request('window-titlebar-dblclick', () => undefined, answers<Answer>()),
  windowGrow: request('window-grow', (extra: number) => ({ extra }), answers<Answer>()),
  windowUngrow: request('window-ungrow', () => undefined, answers<Answer>()),
  windowWide: request('window-wide', (on: boolean) => ({ on }), answers<Answer>()),
  close: request('window-close', () => undefined, answers<Answer>()),
  quit: request('app-quit', () => undefined, answers<Answer>()),
  openExternal: request('open-external', (url: string) => url, answers<Answer>()),
  reportError: oneWay('renderer-error', (info: PageError) => info),
};
