const STEPS: Partial<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, ArrowRight: 1, ArrowLeft: -1 };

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
