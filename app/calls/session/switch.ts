import { reasonOf } from '../../core/errors';

export interface SwitchPorts {
  isWanted(): boolean;
  isOn(): boolean;
  start(): Promise<unknown>;
  stop(): Promise<unknown>;
  /** It could not start. */
  failed(reason: string): void;
  /** After each look, whatever came of it. */
  settled(): void;
}

const MOST_RETRIES = 6;
const RETRY_MS = 1500;

/** Turns something on and off as it is wanted. A sound server that does not answer yet is asked again a little later. */
export function createSwitch({ isWanted, isOn, start, stop, failed, settled }: SwitchPorts) {
  let last: Promise<void> = Promise.resolve();
  let retries = 0;
  let retry: NodeJS.Timeout | undefined;

  async function turnOn(): Promise<void> {
    try {
      await start();
      retries = 0;
    } catch (failure) {
      failed(reasonOf(failure));
      if (retries === MOST_RETRIES) return;
      retries += 1;
      clearTimeout(retry);
      retry = setTimeout(() => {
        if (isWanted() && !isOn()) apply();
      }, RETRY_MS);
    }
  }

  async function look(): Promise<void> {
    if (isWanted() === isOn()) return;
    await (isOn() ? stop() : turnOn());
  }

  /** One after the other. Over when this look is, and never fails. */
  function apply(): Promise<void> {
    last = last
      .then(look)
      .catch(() => {})
      .then(settled)
      .catch(() => {});
    return last;
  }

  return {
    apply,
    /** What has failed so far no longer counts. */
    begin(): void {
      retries = 0;
    },
  };
}
