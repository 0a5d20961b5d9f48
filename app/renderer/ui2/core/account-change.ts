/*
 * Reports sign-ins and the signed-in address to an owner watch that can reload the window, and
 * lets it look again whenever the home state changes, as a recording may have held it back.
 */
import { createOwnerWatch } from '../../kit/owner-watch';
import type { Join } from '../u2';

export const joinAccountChange: Join<'api'> = ({ api, engine, on }) => {
  const watch = createOwnerWatch({
    isRecording: () => ['listening', 'processing'].includes(engine.home.homeState()),
    reload: () => location.reload(),
  });
  on('state', () => {
    const state = engine.account.state();
    if (state?.state === 'main') watch.signedIn(state.email ?? state.account?.email ?? '');
  });
  on('homeState', watch.reloadIfStale);

  const signIns: Pick<typeof api, 'login' | 'signup' | 'googleSignIn' | 'resetWithCode'> = {
    login: (...args) => watch.during(api.login(...args)),
    signup: (...args) => watch.during(api.signup(...args)),
    googleSignIn: (...args) => watch.during(api.googleSignIn(...args)),
    resetWithCode: (...args) => watch.during(api.resetWithCode(...args)),
  };
  // The new object inherits everything else from `api` and shadows just these four methods; the
  // original stays unchanged.
  return { api: Object.create(api, Object.getOwnPropertyDescriptors(signIns)) };
};
