/** The page's mark is only ever "light" or "dark"; "system" follows the desktop as long as it is the saved choice. */
export function createTheme(root: HTMLElement, savedTheme: () => string | undefined, systemDark: MediaQueryList) {
  const resolveTheme = (mode: string) =>
    mode === 'light' || mode === 'dark' ? mode : systemDark.matches ? 'dark' : 'light';

  function applyTheme(mode = savedTheme() || 'dark') {
    root.dataset.theme = resolveTheme(mode);
  }

  systemDark.addEventListener('change', () => {
    if (savedTheme() === 'system') applyTheme('system');
  });
  return { applyTheme, resolveTheme };
}
