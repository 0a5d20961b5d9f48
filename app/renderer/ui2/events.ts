import type { HomeState } from '../engine/home';
import { type Announcer, createAnnouncer } from '../kit/announcer';
import type { Screen } from './core/routing';

/**
 * What the window's modules tell each other, with what is said. A module adds its own events from its own file:
 * `declare module '../events' { interface Events { cleared: [count: number] } }`
 */
export interface Events {
  /** A state of the account was applied; read it from the engine. */
  state: [];
  homeState: [state: HomeState];
  /** A dictation's result was put in place; comes before `homeState` with "result". */
  result: [];
  /** An error to show on the home itself, under the wave. */
  homeNotice: [text: string];
  /** A screen is shown, also when it was there already. */
  screen: [name: Screen];
  /** The signed-in window has come up. */
  active: [];
  /** The first launch has come up or gone. */
  ob: [shown: boolean];
  obPanel: [panel: 'welcome' | 'auth'];
  /** Whether the service is out of reach. */
  offline: [yes: boolean];
  lang: [language: string];
  account: [];
  apps: [];
  ear: [];
  grant: [];
  model: [];
  update: [];
  callsLang: [];
}

export type Bus = ReturnType<typeof createBus>;

/** Synchronous, in the order of subscription, without replay. */
export function createBus() {
  const events = new Map<keyof Events, Announcer<never[]>>();
  const event = <Name extends keyof Events>(name: Name): Announcer<Events[Name]> => {
    const known = events.get(name) ?? createAnnouncer<never[]>(name);
    events.set(name, known);
    return known as unknown as Announcer<Events[Name]>;
  };
  return {
    /** Gives back the function that ends it. */
    on: <Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void) =>
      event(name).hear(listener),
    emit: <Name extends keyof Events>(name: Name, ...args: Events[Name]) => event(name).tell(...args),
  };
}
