import type { Step } from './step';

export interface FlowPorts {
  steps: readonly Step[];
  /** Draws the page that is on now. */
  moved(): void;
}

/** Where the person is in the first launch. Whatever takes them away from a page, the page hears of it. */
export function createFlow({ steps, moved }: FlowPorts) {
  let at = 0;
  let isShown = false;
  const step = () => steps[at] as Step;
  const isOpen = () => step().isOpen?.() ?? true;

  function go(wanted: number) {
    const next = Math.min(Math.max(wanted, 0), steps.length - 1);
    if (next === at) return;
    if (isShown) step().leave?.();
    at = next;
    moved();
    if (isShown) step().enter?.();
  }

  return {
    at: () => at,
    step,
    isOpen,
    go,
    next: () => void (isOpen() && go(at + 1)),
    skip: () => go(at + 1),
    /** `first` is the page that nobody gets behind. */
    back(first: number) {
      if (step().back?.()) return;
      if (at > first) go(at - 1);
    },
    show(yes: boolean) {
      if (yes === isShown) return;
      isShown = yes;
      if (yes) step().enter?.();
      else step().leave?.();
    },
  };
}
