import { createRequire } from 'node:module';

type Call = (...values: unknown[]) => unknown;
export type OpenLibrary = (path: string) => { func(prototype: string): Call };

/** One C prototype for each function that an interface names. */
export type Prototypes<Functions> = {
  readonly [Name in keyof Functions & string]: `${string}${Name}(${string})`;
};

const openNative: OpenLibrary = (path) => {
  // Loaded here and not at the top: a system that needs no native calls never pays for it.
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi');
  const library = koffi.load(path);
  return { func: (prototype) => library.func(prototype) };
};

/** Binds functions of the system's libraries. Throws when one of them is missing. */
export function bindFunctions<Functions>(
  prototypes: Prototypes<Functions>,
  libraryOf: (name: string) => string,
  open: OpenLibrary = openNative,
): Functions {
  const entries = Object.entries<string>(prototypes);
  return Object.fromEntries(entries.map(([name, text]) => [name, open(libraryOf(name)).func(text)])) as Functions;
}
