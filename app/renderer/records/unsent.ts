import { createKeptHere, type KeptHerePorts } from './kept-here';

export type Unsent = ReturnType<typeof createUnsent>;

/** A text that somebody is still typing. A page that is loaded anew must not cost it, nor a quit. */
export function createUnsent(name: string, ports: KeptHerePorts) {
  const { read, write } = createKeptHere(name, '', ports);
  let typed: string | null = null;
  return {
    text: () => typed ?? read(),
    type(text: string) {
      typed = text;
      write(text);
    },
  };
}
