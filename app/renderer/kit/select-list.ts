import { findPhrase } from '../../shared/texts';
import { pageLanguage, U2_STR } from './tables';

export function make<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className: string,
  attributes: Record<string, string> = {},
) {
  const element = document.createElement(tag);
  element.className = className;
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  return element;
}

// The phrase is a sentence elsewhere; here it is a row.
const nothingFound = () => findPhrase(U2_STR, pageLanguage(), 'Ничего не нашлось.').replace(/[.。։]$/u, '');

export interface OptionList {
  /** Shows the options that hold the text; all of them when it is empty. */
  render(text: string): void;
  step(by: 1 | -1): void;
  /** The option that the keyboard is on, -1 for none. */
  active(): number;
  focus(): void;
}

export function createOptionList(
  select: HTMLSelectElement,
  filter: HTMLInputElement,
  list: HTMLElement,
  choose: (index: number) => void,
): OptionList {
  let activeIndex = -1;
  const rows = () => [...list.querySelectorAll<HTMLButtonElement>('.msel-option')];
  const isActive = (row: HTMLElement) => row.dataset.index === String(activeIndex);

  function markActive(index: number): void {
    activeIndex = index;
    for (const row of rows()) row.classList.toggle('is-active', isActive(row));
    const row = rows().find(isActive);
    filter.setAttribute('aria-activedescendant', row?.id ?? '');
    row?.scrollIntoView({ block: 'nearest' });
  }

  function optionRow(option: HTMLOptionElement): HTMLButtonElement {
    const row = make('button', 'msel-option', {
      type: 'button',
      role: 'option',
      tabindex: '-1',
      id: `${list.id}-${option.index}`,
      'data-index': String(option.index),
      'aria-selected': String(option.selected),
    });
    row.textContent = option.textContent;
    row.disabled = option.disabled;
    row.classList.toggle('is-selected', option.selected);
    row.classList.toggle('is-disabled', option.disabled);
    row.addEventListener('click', () => choose(option.index));
    return row;
  }

  function emptyRow(): HTMLElement {
    const row = make('div', 'msel-empty', { role: 'status' });
    row.textContent = nothingFound();
    return row;
  }

  // Without a filter box the focus itself walks through the rows.
  const focus = () => {
    const row = rows().find((candidate) => isActive(candidate) && !candidate.disabled);
    (filter.hidden ? (row ?? list) : filter).focus({ preventScroll: true });
  };

  return {
    render(text) {
      const needle = text.trim().toLowerCase();
      const shown = [...select.options].filter((option) => option.text.toLowerCase().includes(needle));
      list.replaceChildren(...(shown.length ? shown.map(optionRow) : [emptyRow()]));
      // A fresh list starts at the choice that holds, so that Enter changes nothing by accident.
      const start = needle ? shown[0] : (select.selectedOptions[0] ?? shown[0]);
      markActive(start?.index ?? -1);
    },
    step(by) {
      const enabled = rows().filter((row) => !row.disabled);
      const current = enabled.findIndex(isActive);
      const next = enabled[current < 0 ? 0 : Math.min(Math.max(current + by, 0), enabled.length - 1)];
      if (!next) return;
      markActive(Number(next.dataset.index));
      if (filter.hidden) focus();
    },
    active: () => activeIndex,
    focus,
  };
}
