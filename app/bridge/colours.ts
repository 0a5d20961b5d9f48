const DARK = '(prefers-color-scheme: dark)';

/** The engine learns the desktop's colours only when it starts. From then on they come as a push, and this passes them on. */
export function followColours(onChange: (callback: (dark: boolean) => void) => void): void {
  const ask = window.matchMedia.bind(window);
  const first = ask(DARK);
  let matches = first.matches;
  const followed = Object.defineProperty(new EventTarget(), 'matches', { get: () => matches });
  Object.assign(followed, { media: DARK });
  window.matchMedia = (query) => (query === DARK ? (followed as MediaQueryList) : ask(query));
  onChange((dark) => {
    if (dark === matches) return;
    matches = dark;
    followed.dispatchEvent(new MediaQueryListEvent('change', { media: DARK, matches }));
  });
}
