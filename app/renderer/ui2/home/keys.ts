import { ask } from '../../kit/ask';
import { FIELDS } from '../../kit/fields';
import type { U2 } from '../u2';

export interface KeysPorts {
  typing(): boolean;
  closeComposer(): void;
  stepStrip(by: 1 | -1): void;
}

const CONTROLS = 'button, a, summary, [role=button]';
const MENU = '[role=menu]';
const isIn = (target: EventTarget | null, selector: string) =>
  target instanceof Element && target.closest(selector) !== null;

/** Space speaks, Escape steps back, the arrows walk through the choices. */
export function wireKeys(u2: U2, ports: KeysPorts): void {
  const { api, engine, root } = u2;
  /** Whoever walked to a button with the keyboard means that button; after a press of the mouse Space means the voice. */
  let walked = false;
  const pressed = () => {
    walked = false;
  };
  document.addEventListener('pointerdown', pressed, true);

  /** One thing at a time: a menu over the composer first. Without the composer, menus and sheets close themselves. */
  function stepBack() {
    if (engine.home.homeState() === 'listening') ask(() => api.requestAbort());
    else if (ports.typing() && !root.inert && !u2.closePops()) ports.closeComposer();
  }

  function space(event: KeyboardEvent) {
    if (!['idle', 'listening'].includes(engine.home.homeState())) return;
    if (isIn(event.target, walked ? CONTROLS : MENU)) return;
    // Of repeats too: the button that has the focus would take one for a press of its own.
    event.preventDefault();
    if (!u2.isRepeat(event)) ask(() => api.requestToggle());
  }

  // On the document: the window's own Escape comes after it.
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') walked = true;
    if (!u2.isActive() || event.defaultPrevented || event.isComposing) return;
    if (event.key === 'Escape') return stepBack();
    if (u2.screen() !== 'home' || root.inert || isIn(event.target, FIELDS)) return;
    if (event.ctrlKey || event.altKey || event.metaKey) return;
    if (event.key === ' ') return space(event);
    const by = event.key === 'ArrowRight' ? 1 : event.key === 'ArrowLeft' ? -1 : 0;
    // The composer stands in the place of the row of choices.
    if (!by || engine.home.homeState() !== 'idle' || ports.typing()) return;
    event.preventDefault();
    ports.stepStrip(by);
  });
}
