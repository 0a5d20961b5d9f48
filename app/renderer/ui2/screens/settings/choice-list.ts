import { html, nothing } from 'lit-html';
import { placeMenu } from '../../../kit/menu-place';
import { walkMenu } from '../../../kit/walk';
import type { U2 } from '../../u2';

export interface Choice {
  value: string;
  label: string;
  flag?: string;
}

export interface ChoiceList {
  label: string;
  rows(): readonly Choice[];
  value(): string;
  pick(choice: Choice): void;
}

const MARGIN = 10;

/** The short list under a button: one at a time, and a second press closes it. */
export function createChoiceLists(u2: U2, draw: () => void) {
  const { ic } = u2;
  const section = u2.section('settings');
  let open: { list: ChoiceList; button: HTMLElement } | null = null;
  const panel = () => section.querySelector<HTMLElement>('.choice-list');

  function close() {
    open = null;
    draw();
  }

  function place(button: Element, menu: HTMLElement) {
    const { left, top } = section.getBoundingClientRect();
    const area = button.getBoundingClientRect();
    const from = { right: area.right - left, top: area.top - top, bottom: area.bottom - top };
    const size = { width: menu.offsetWidth, height: menu.offsetHeight };
    const at = placeMenu(from, size, { width: section.clientWidth, height: section.clientHeight }, MARGIN);
    menu.style.left = `${at.left}px`;
    menu.style.top = `${at.top}px`;
  }

  function toggle(list: ChoiceList, button: HTMLElement) {
    const wasOpen = open?.button === button;
    u2.closePops();
    if (wasOpen) return;
    open = { list, button };
    u2.openPop({ opener: button, panel, close });
    draw();
    const menu = panel();
    if (!menu) return;
    place(button, menu);
    const chosen = menu.querySelector<HTMLElement>('.is-on, .opt');
    chosen?.focus({ preventScroll: true });
    chosen?.scrollIntoView({ block: 'nearest' });
  }

  return {
    isOpen: () => open !== null,
    button(id: string, list: ChoiceList) {
      const chosen = list.rows().find(({ value }) => value === list.value());
      return html`
        <button id=${id} class="msel-button" aria-haspopup="menu" aria-expanded=${open?.button.id === id} aria-label="${list.label}: ${chosen?.label}"
          @click=${({ currentTarget }: Event) => toggle(list, currentTarget as HTMLElement)}>
          ${chosen?.flag ? html`<span class="flag">${chosen.flag}</span>` : nothing}
          <span class="msel-value">${chosen?.label}</span>${ic('down', 'sm')}
        </button>`;
    },
    view() {
      if (!open) return nothing;
      const { list } = open;
      return html`
        <div class="menu choice-list" role="menu" aria-label=${list.label} @keydown=${walkMenu}>
          ${list.rows().map((choice) => {
            const isOn = choice.value === list.value();
            return html`
              <button class="opt ${isOn ? 'is-on' : ''}" role="menuitemradio" aria-checked=${isOn} @click=${() => {
                u2.closePops();
                list.pick(choice);
              }}>
                ${choice.flag ? html`<span class="flag">${choice.flag}</span>` : nothing}
                <span class="grow cut">${choice.label}</span>${ic('check', 'sm tick')}
              </button>`;
          })}
        </div>`;
    },
  };
}
