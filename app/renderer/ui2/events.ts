import type { HomeState } from '../engine/home';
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
  history: [];
  ear: [];
  grant: [];
  model: [];
  update: [];
  callsLang: [];
}

export type Bus = ReturnType<typeof createBus>;

/** Synchronous, in the order of subscription, without replay. */
export function createBus() {
  const subscribers = new Map<keyof Events, ((...args: never) => void)[]>();
  return {
    on<Name extends keyof Events>(event: Name, fn: (...args: Events[Name]) => void): void {
      subscribers.set(event, [...(subscribers.get(event) ?? []), fn]);
    },
    emit<Name extends keyof Events>(event: Name, ...args: Events[Name]): void {
      for (const fn of subscribers.get(event) ?? []) {
        try {
          (fn as (...told: Events[Name]) => void)(...args);
        } catch (failure) {
          console.error('ui2', event, failure);
        }
      }
    },
  };
}
