import type { Join } from '../u2';

const SETTLES_MS = 30;
const PATIENCE_MS = 3500;
/** Whoever was signed in comes to the same screen without the service. */
const OFFLINE_MS = 1500;

/** Keeps the window behind one quiet picture until it is known which screen this is, so that no other one flashes by. */
export const joinBoot: Join = ({ api, engine, on }) => {
  let isSeen = false;
  engine.activity.onScreenChange((onScreen) => {
    isSeen ||= onScreen;
  });

  function lift() {
    const { classList } = document.documentElement;
    if (!classList.contains('u2-boot')) return;
    classList.remove('u2-boot');
    // A cover that nobody has seen needs no fading.
    if (!isSeen) {
      for (const change of document.getAnimations()) if (change instanceof CSSTransition) change.finish();
    }
    api.windowDrawn();
  }
  setTimeout(lift, PATIENCE_MS);
  on('state', () => {
    const state = engine.account.state();
    const isKnown = !state?.settings.welcomed || state.state === 'auth' || (state.state === 'main' && state.account);
    if (state && isKnown) setTimeout(lift, SETTLES_MS);
    else if (state?.state === 'unreachable' && state.email) setTimeout(lift, OFFLINE_MS);
  });
  return {};
};
