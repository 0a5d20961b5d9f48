import type { MurvoBridge } from '../../shared/channels';

/** `where` names the place in steps parted by colons. */
export type Report = (where: string, failure: unknown) => void;

/** Page failures go to the program's log. The reporter never becomes a failure of its own. */
export function createReporter(api: Pick<MurvoBridge, 'reportError'>): Report {
  return (where, failure) => {
    try {
      const told = failure instanceof Error ? failure : null;
      const message = told?.message || (failure == null ? '' : String(failure)) || 'unknown';
      api.reportError({ where, message, stack: told?.stack ?? '' });
    } catch {
      // Nobody is left to tell.
    }
  };
}

export function reportUncaught(page: Window, report: Report): void {
  page.addEventListener('error', (event) => {
    // No failure: sizes that were still changing are told with the next picture. The page's engine would log it too.
    if (event.message.startsWith('ResizeObserver loop')) event.preventDefault();
    else report('window', event.error ?? event.message);
  });
  page.addEventListener('unhandledrejection', (event) => report('promise', event.reason));
}
