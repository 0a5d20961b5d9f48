import type { Join } from '../u2';

/** On a Mac, text can be inserted only with a permission: the settings lead to it while it is missing. */
export const joinGrantDot: Join = ({ engine, isMac, markEntry }) => {
  if (!isMac) return {};
  const { environment } = engine;
  environment.onChange(() => {
    const report = environment.lastEnv();
    const isMissing = report?.grantGranted === false || environment.grantNeedsRestart();
    markEntry('settings', report?.grantRequired === true && isMissing);
  });
  return {};
};
