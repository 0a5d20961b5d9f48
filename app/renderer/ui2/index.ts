import type { Engine } from '../engine/engine';
import { CHROME } from './chrome';
import { CORE } from './core/index';
import { createBus } from './events';
import { HOME } from './home';
import { ONBOARDING } from './onboarding';
import { SCREENS } from './screens';
import type { U2 } from './u2';

const MODULES = [...CORE, ...CHROME, ...HOME, ...ONBOARDING, ...SCREENS] as const;

type GivenBy<Module> = Module extends (u2: U2) => infer Members ? keyof Members : never;
type Missing = Exclude<keyof U2, 'engine' | 'api' | 'on' | 'emit' | GivenBy<(typeof MODULES)[number]>>;
type Nothing<Names extends never> = Names;
/** Does not compile while a member of `U2` is promised that no module in the lists gives. */
export type AllIsGiven = Nothing<Missing>;

declare global {
  interface Window {
    /** For a look from the engine's inspector, and for tests. */
    U2?: U2;
  }
}

/** The window that people see, laid over the engine. */
export function mountWindow(engine: Engine): void {
  const u2 = { engine, api: engine.api, ...createBus() } as U2;
  for (const join of MODULES) Object.assign(u2, join(u2));
  window.U2 = u2;
  u2.announce();
}
