import type { Join } from '../core';

const SETTLES_MS = 30;
const PATIENCE_MS = 3500;

/** Keeps the window behind one quiet picture until it is known which screen this is, so that no other one flashes by. */
export const joinBoot: Join = ({ engine, on }) => {
  const lift = () => document.documentElement.classList.remove('u2-boot');
  setTimeout(lift, PATIENCE_MS);
  on('state', () => {
    const state = engine.account.state();
    const isKnown = !state?.settings.welcomed || state.state === 'auth' || (state.state === 'main' && state.account);
    if (state && isKnown) setTimeout(lift, SETTLES_MS);
  });
  return {};
};
