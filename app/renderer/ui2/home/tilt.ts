const clamp = (value: number) => Math.min(1, Math.max(-1, value));

/** The resting wave leans a little towards the pointer. */
export function followPointer(home: HTMLElement): void {
  const wave = () => home.querySelector<SVGElement>('.orb svg');
  const calm = matchMedia('(prefers-reduced-motion: reduce)');

  home.addEventListener('pointermove', ({ clientX, clientY }) => {
    const button = wave()?.parentElement;
    const isBusy = /\bis-(live|work|res|type)\b/.test(home.className);
    if (!button || isBusy || calm.matches) return;
    const { left, top, width, height } = button.getBoundingClientRect();
    const across = clamp((clientX - left) / width - 0.5);
    const down = clamp((clientY - top) / height - 0.5);
    button.style.setProperty('--turn', `${(12 * across).toFixed(2)}deg`);
    button.style.setProperty('--nod', `${(-9 * down).toFixed(2)}deg`);
  });
  home.addEventListener('pointerleave', () => {
    for (const name of ['--turn', '--nod']) wave()?.parentElement?.style.removeProperty(name);
  });
}
