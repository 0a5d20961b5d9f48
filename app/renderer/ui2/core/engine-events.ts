import type { Join } from '../u2';

/** Turns what the engine does into events, and its notices and questions into the window's own. */
export const joinEngineEvents: Join = (u2) => {
  const { engine, emit } = u2;
  const { applyState, renderResult, setHomeState } = engine;

  engine.applyState = (next) => {
    applyState(next);
    emit('state');
  };
  engine.setHomeState = (next) => {
    setHomeState(next);
    emit('homeState', next);
  };
  engine.renderResult = () => {
    renderResult();
    emit('result');
  };
  // The home draws its own waves, on the window's clock.
  engine.recording.waves.stopWaveLoop();
  engine.startWaveLoop = () => {};

  engine.language.onChange((language) => emit('lang', language));
  return {};
};
