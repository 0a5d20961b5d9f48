import type { HudBridge, PillPushes } from '../shared/channels';
import { isVerb } from '../shared/verbs';
import { connectPort } from './port';

const port = connectPort();

const subscribe =
  <Push extends keyof PillPushes>(push: Push) =>
  (callback: (payload: PillPushes[Push]) => void) => {
    port.on(push, (payload) => callback(payload as PillPushes[Push]));
  };

const hud: HudBridge = {
  onState: subscribe('hud-state'),
  onLevel: subscribe('hud-level'),
  onSub: subscribe('hud-sub'),
  onSubLevel: subscribe('hud-sub-level'),
  onAgent: subscribe('hud-agent'),
  // The list is closed on this side too: an unknown verb goes nowhere.
  call: ((verb: string, payload?: object) =>
    isVerb(verb)
      ? port.invoke('hud-call', { verb, payload: payload ?? {} })
      : Promise.resolve({ ok: false, error: 'unknown verb' })) as HudBridge['call'],
};

Object.defineProperty(globalThis, 'hud', { value: Object.freeze(hud) });
