import { createKeptHere, type KeptHerePorts } from './kept-here';

export interface Unsent<Value> {
  value(): Value;
  /** There is nothing in it yet that anybody would miss. */
  open(value: Value): void;
  type(value: Value): void;
}

/** What somebody is still typing. A page that is loaded anew must not cost it, nor a quit unless it is one of the forms. */
export function createUnsent<Value>(name: string, nothing: Value, ports: KeptHerePorts): Unsent<Value> {
  const { read, write } = createKeptHere(name, nothing, ports);
  let shown: { to: string; value: Value } | null = null;
  function show(value: Value) {
    shown = { to: ports.email(), value };
    return value;
  }
  return {
    value: () => (shown?.to === ports.email() ? shown.value : show(read())),
    open(value) {
      show(value);
      write(nothing);
    },
    type(value) {
      show(value);
      write(value);
    },
  };
}
