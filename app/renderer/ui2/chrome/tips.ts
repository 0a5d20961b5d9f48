import type { Join } from '../u2';

const AFTER_MS = 500;
const GAP = 8;

/** Shows what a `title` or a `data-tip` says, in the window's own look and inside the window. */
export const joinTips: Join = ({ overlay, on }) => {
  const tip = document.createElement('div');
  tip.className = 'tip';
  tip.hidden = true;
  // The controls carry the same words for a screen reader.
  tip.setAttribute('aria-hidden', 'true');
  overlay.append(tip);
  let shownFor: HTMLElement | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function place(element: HTMLElement) {
    const frame = overlay.getBoundingClientRect();
    const { left, top, bottom, width } = element.getBoundingClientRect();
    const middle = left - frame.left + width / 2 - tip.offsetWidth / 2;
    const below = bottom - frame.top + GAP;
    const fits = below + tip.offsetHeight < frame.height;
    tip.style.left = `${Math.max(GAP, Math.min(middle, frame.width - tip.offsetWidth - GAP))}px`;
    tip.style.top = `${fits ? below : top - frame.top - GAP - tip.offsetHeight}px`;
  }

  function hide() {
    clearTimeout(timer);
    shownFor = null;
    tip.hidden = true;
  }

  function show(element: HTMLElement) {
    const text = element.dataset.tip;
    if (!text || !element.isConnected) return;
    // biome-ignore lint/performance/useDomNodeTextContent: a name that can be read needs no tip, a hidden one does
    if (element.innerText.trim() === text) return;
    tip.textContent = text;
    tip.hidden = false;
    place(element);
  }

  function look({ target }: Event) {
    const element = target instanceof Element ? target.closest<HTMLElement>('[title], [data-tip]') : null;
    if (element === shownFor) return;
    hide();
    if (!element) return;
    // The engine would show a title by itself, in the system's look.
    if (element.title) {
      element.dataset.tip = element.title;
      if (!element.textContent?.trim()) element.ariaLabel ??= element.title;
      element.removeAttribute('title');
    }
    shownFor = element;
    timer = setTimeout(() => show(element), AFTER_MS);
  }

  document.addEventListener('pointerover', look);
  document.addEventListener('focusin', (event) => {
    if (event.target instanceof Element && event.target.matches(':focus-visible')) look(event);
  });
  document.documentElement.addEventListener('pointerleave', hide);
  document.addEventListener('focusout', hide);
  document.addEventListener('pointerdown', hide, true);
  document.addEventListener('keydown', hide, true);
  on('screen', hide);
  on('lang', hide);
  return {};
};
