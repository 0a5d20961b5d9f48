import type { Rectangle } from './contract';

export interface WindowState extends Rectangle {
  visible: boolean;
  minimised: boolean;
  covered: boolean;
  maximised: boolean;
  fullScreen: boolean;
  focused: boolean;
  zoom: number;
}

/**
 * What is known of a window: what the host told last, and over it what has been asked for since. A report counts only
 * for the requests that had reached the host when it was made, so an old one can't bring back what has been changed
 * since.
 */
export function createWindowState(first: WindowState) {
  let told = first;
  const asked = new Map<keyof WindowState, { value: WindowState[keyof WindowState]; request: number }>();
  let lastRequest = 0;

  return {
    get: <Name extends keyof WindowState>(name: Name): WindowState[Name] =>
      (asked.get(name)?.value ?? told[name]) as WindowState[Name],
    /** Gives the request its number. */
    ask(changes: Partial<WindowState> = {}): number {
      lastRequest += 1;
      for (const [name, value] of Object.entries(changes) as [keyof WindowState, never][]) {
        if (value !== undefined) asked.set(name, { value, request: lastRequest });
      }
      return lastRequest;
    },
    /** Gives what the host had told before. */
    tell(now: WindowState, request: number): WindowState {
      const before = told;
      told = now;
      for (const [name, wish] of asked) if (wish.request <= request) asked.delete(name);
      return before;
    },
  };
}
