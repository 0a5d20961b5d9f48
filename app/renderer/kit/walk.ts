type Steps = Partial<Record<string, number>>;
const DOWN: Steps = { ArrowDown: 1, ArrowUp: -1 };
const STEPS: Steps = { ...DOWN, ArrowRight: 1, ArrowLeft: -1 };

/** For the keys pressed in a menu: the arrows go round its buttons. */
export function walkMenu(event: KeyboardEvent): void {
  const by = STEPS[event.key];
  const menu = event.currentTarget;
  if (!by || !(menu instanceof Element)) return;
  const all = [...menu.querySelectorAll('button')].filter((button) => !button.closest('[inert]'));
  if (all.length === 0) return;
  event.preventDefault();
  const at = all.findIndex((button) => button.matches(':focus'));
  all[(at + by + all.length) % all.length]?.focus();
}

export interface Rows {
  /** Each of the list's rows, and what takes the focus in it. */
  row: string;
  control?: string;
  /** Rows stand beside each other too. */
  isFlowing?: boolean;
}

/** For the keys pressed in a list, which is one step for the Tab key. Gives the control that the arrows went to. */
export function walkList(event: KeyboardEvent, { row, control, isFlowing = false }: Rows): HTMLElement | null {
  const by = (isFlowing ? STEPS : DOWN)[event.key];
  const { currentTarget: list, target } = event;
  const here = target instanceof Element && target.closest(row);
  if (!by || !here || !(list instanceof Element)) return null;
  event.preventDefault();
  const all = [...list.querySelectorAll<HTMLElement>(row)];
  const next = all[all.indexOf(here as HTMLElement) + by];
  const found = control ? next?.querySelector<HTMLElement>(control) : next;
  found?.focus();
  return found ?? null;
}
