import { quietly } from './background';

const REST_MS = 10_000;

export interface RestPorts {
  isBusy(): boolean;
  tidy(): void;
}

/** Tidies up some time after the last call, when nobody waits for anything. */
export function createRest({ isBusy, tidy }: RestPorts): () => void {
  let timer: NodeJS.Timeout | undefined;
  const tidyAtRest = () => {
    clearTimeout(timer);
    timer = setTimeout(() => (isBusy() ? tidyAtRest() : quietly(tidy)), REST_MS).unref();
  };
  return tidyAtRest;
}
