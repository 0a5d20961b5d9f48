import { murvoT } from './i18n';
import { createOptionList, make } from './select-list';
import { placePanel } from './select-place';
import { pageLanguage } from './tables';

/** A longer list gets a box to filter it. */
const SEARCH_THRESHOLD = 12;
const CHEVRON = 'M6 9l6 6 6-6';

let closeOpenList: (() => void) | undefined;
let built = 0;

/** Draws every native list under `root` in the window's own look. The native element keeps the value. */
export function murvoEnhanceSelects(root: ParentNode = document): void {
  for (const select of root.querySelectorAll('select')) {
    if (select.dataset.enhanced !== '1' && !select.classList.contains('offscreen')) build(select);
  }
}

/** Filling a list from code raises no "change": whoever does it tells the drop-down here. */
export function murvoRefreshSelect(select: HTMLSelectElement | null | undefined): void {
  select?.dispatchEvent(new Event('msel:refresh'));
}

function chevron(): HTMLElement {
  const holder = make('span', 'msel-chevron', { 'aria-hidden': 'true' });
  const picture = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  picture.setAttribute('viewBox', '0 0 24 24');
  picture.setAttribute('class', 'ic sm');
  path.setAttribute('d', CHEVRON);
  picture.append(path);
  holder.append(picture);
  return holder;
}

/** The parts of one drop-down. The panel lies on the body, so that no scrolling ancestor cuts it. */
function createParts(select: HTMLSelectElement) {
  built += 1;
  const listId = `msel-list-${built}`;
  const wrap = make('div', 'msel');
  const button = make('button', 'msel-button', {
    type: 'button',
    role: 'combobox',
    'aria-haspopup': 'listbox',
    'aria-expanded': 'false',
    'aria-controls': listId,
  });
  const value = make('span', 'msel-value');
  const panel = make('div', 'msel-panel');
  const filter = make('input', 'msel-search', {
    type: 'text',
    role: 'combobox',
    autocomplete: 'off',
    spellcheck: 'false',
    'aria-autocomplete': 'list',
    'aria-expanded': 'true',
    'aria-controls': listId,
  });
  const list = make('div', 'msel-list', { role: 'listbox', id: listId, tabindex: '-1' });

  panel.hidden = true;
  panel.append(filter, list);
  button.append(value, chevron());
  select.before(wrap);
  wrap.append(select, button);
  select.classList.add('msel-native');
  document.body.append(panel);
  return { wrap, button, value, panel, filter, list };
}

function build(select: HTMLSelectElement): void {
  select.dataset.enhanced = '1';
  const { wrap, button, value, panel, filter, list } = createParts(select);
  const options = createOptionList(select, filter, list, choose);
  let whileOpen: AbortController | undefined;

  function syncButton(): void {
    value.textContent = select.selectedOptions[0]?.textContent ?? '';
    button.disabled = select.disabled;
    const label = select.getAttribute('aria-label') ?? select.labels[0]?.textContent?.trim();
    for (const element of [button, list]) if (label) element.setAttribute('aria-label', label);
  }

  function choose(index: number): void {
    const option = select.options[index];
    if (!option || option.disabled) return;
    select.selectedIndex = index;
    select.dispatchEvent(new Event('change', { bubbles: true }));
    syncButton();
    closePanel();
  }

  function positionPanel(): void {
    const place = placePanel(button.getBoundingClientRect(), window.innerWidth, window.innerHeight, !filter.hidden);
    panel.style.left = `${place.left}px`;
    panel.style.width = `${place.width}px`;
    panel.style.top = place.top === undefined ? 'auto' : `${place.top}px`;
    panel.style.bottom = place.bottom === undefined ? 'auto' : `${place.bottom}px`;
    list.style.maxHeight = `${place.listHeight}px`;
  }

  function openPanel(): void {
    if (whileOpen || select.disabled) return;
    closeOpenList?.();
    closeOpenList = closePanel;
    whileOpen = new AbortController();
    panel.hidden = false;
    show(true);
    filter.value = '';
    filter.placeholder = murvoT(pageLanguage(), 'searchPlaceholder');
    filter.hidden = select.options.length <= SEARCH_THRESHOLD;
    positionPanel();
    options.render('');
    // The click or key that opened the list still moves the focus itself.
    setTimeout(() => whileOpen && options.focus());
    watchPage(whileOpen.signal);
  }

  function closePanel(): void {
    if (!whileOpen) return;
    whileOpen.abort();
    whileOpen = undefined;
    closeOpenList = undefined;
    if (panel.contains(document.activeElement)) button.focus({ preventScroll: true });
    panel.hidden = true;
    show(false);
  }

  function show(open: boolean): void {
    wrap.classList.toggle('is-open', open);
    button.setAttribute('aria-expanded', String(open));
  }

  function watchPage(signal: AbortSignal): void {
    const isOutside = (event: Event, ...places: Element[]) =>
      !places.some((place) => event.composedPath().includes(place));
    document.addEventListener('click', (event) => isOutside(event, wrap, panel) && closePanel(), { signal });
    document.addEventListener('scroll', (event) => isOutside(event, panel) && closePanel(), { signal, capture: true });
    window.addEventListener('resize', positionPanel, { signal });
  }

  const keys: Record<string, () => void> = {
    ArrowDown: () => options.step(1),
    ArrowUp: () => options.step(-1),
    Escape: closePanel,
  };

  panel.addEventListener('keydown', (event) => {
    // The focus goes back to the button first, so that Tab leads on from there.
    if (event.key === 'Tab') return closePanel();
    const action = event.key === 'Enter' && event.target === filter ? () => choose(options.active()) : keys[event.key];
    if (!action) return;
    event.preventDefault();
    // A dialog around the list must not hear the Escape that closed the list.
    event.stopPropagation();
    action();
  });
  button.addEventListener('click', (event) => {
    event.stopPropagation();
    if (whileOpen) closePanel();
    else openPanel();
  });
  button.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    openPanel();
  });
  // A click on its label arrives here.
  select.addEventListener('click', () => button.focus());
  select.addEventListener('msel:refresh', syncButton);
  filter.addEventListener('input', () => options.render(filter.value));
  // Typing in the filter box changes nothing that the page may hear of.
  filter.addEventListener('change', (event) => event.stopPropagation());
  syncButton();
}
