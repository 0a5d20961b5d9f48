export function byId(id: string): HTMLElement {
  const element = document.getElementById(id);
  if (!element) throw new Error(`the pill's page has no #${id}`);
  return element;
}

export function onPress(id: string, act: () => unknown): void {
  byId(id).addEventListener('click', (event) => {
    // A press on the pill itself starts a dictation.
    event.stopPropagation();
    act();
  });
}
