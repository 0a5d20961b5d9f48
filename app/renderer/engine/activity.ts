import { createAnnouncer } from '../kit/announcer';

const AWAY_MS = 60_000;

export type Activity = ReturnType<typeof createActivity>;

/**
 * Whether anybody looks at the window. Its timers run at full rate behind other windows, so the page always believes
 * that it is visible: only the main process knows whether it is on screen.
 */
export function createActivity(page: Document) {
  const changed = createAnnouncer<[active: boolean]>('window activity');
  const onScreenChanged = createAnnouncer<[onScreen: boolean]>('window on screen');
  const returned = createAnnouncer('somebody is back');
  let windowOnScreen = true;
  let touchedAt = Date.now();

  const computeWindowActive = () => windowOnScreen && !page.hidden && page.hasFocus();
  let windowActive = computeWindowActive();
  const mark = () => page.body.classList.toggle('is-idle-window', !windowActive);

  function setWindowActive(next: boolean) {
    if (next === windowActive) return;
    windowActive = next;
    mark();
    changed.tell(next);
  }

  const look = () => setWindowActive(computeWindowActive());
  page.addEventListener('visibilitychange', look);
  page.defaultView?.addEventListener('focus', look);
  page.defaultView?.addEventListener('blur', () => setWindowActive(false));

  function touched() {
    const isBack = Math.abs(Date.now() - touchedAt) > AWAY_MS;
    touchedAt = Date.now();
    if (isBack) returned.tell();
  }
  // Whoever wrote on their phone meanwhile has left no window for it.
  for (const sign of ['focus', 'pointermove', 'keydown']) page.defaultView?.addEventListener(sign, touched, true);

  // A window opened at login never gets a focus or blur event.
  mark();

  return {
    windowOnScreen: () => windowOnScreen,
    windowActive: () => windowActive,
    onChange: changed.hear,
    onScreenChange: onScreenChanged.hear,
    /** Nobody has touched the window for a minute or weeks, and now somebody does: what it shows may be old. */
    onReturn: returned.hear,
    setOnScreen(next: boolean) {
      windowOnScreen = next;
      look();
      onScreenChanged.tell(next);
    },
  };
}
