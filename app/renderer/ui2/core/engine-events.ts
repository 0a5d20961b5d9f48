import type { Join } from '../u2';

/** Turns what the engine tells into the window's events. */
export const joinEngineEvents: Join = ({ engine, emit }) => {
  engine.onState(() => emit('state'));
  engine.onHomeState((state) => emit('homeState', state));
  engine.onResult(() => emit('result'));
  engine.language.onChange((language) => emit('lang', language));
  return {};
};
