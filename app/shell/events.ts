import type { Stop } from './contract';

export interface Emitter<Events> {
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Stop;
  emit<Name extends keyof Events>(name: Name, event: Events[Name]): void;
}

/** A listener that throws is reported and keeps none of the others from hearing the event. */
export function createEmitter<Events>(failed: (error: unknown) => void): Emitter<Events> {
  const listeners = new Map<keyof Events, Set<(event: never) => void>>();
  return {
    on(name, listener) {
      const own = (event: Events[typeof name]) => listener(event);
      const those = listeners.get(name) ?? new Set();
      listeners.set(name, those.add(own));
      return () => those.delete(own);
    },
    emit(name, event) {
      for (const listener of [...(listeners.get(name) ?? [])]) {
        try {
          (listener as (event: Events[typeof name]) => void)(event);
        } catch (error) {
          failed(error);
        }
      }
    },
  };
}
