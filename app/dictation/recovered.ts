import type { RecorderWindow } from './recorder-window';

export interface RecoveredPorts {
  mainWindow: Pick<RecorderWindow, 'window' | 'rendererReady' | 'send'>;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
}

/** A recording that got through late. */
export interface Recovered {
  owner: string | null;
  /** Of a private one, which no journal has. */
  text: string | null;
}

/** Tells that older recordings got through. The window says so for seconds only: it has to be there, and in sight. */
export function createRecovered({ mainWindow, owner }: RecoveredPorts): (recovered: readonly Recovered[]) => void {
  let untold: readonly Recovered[] = [];
  let stops: (() => void)[] = [];

  function tell(): void {
    const window = mainWindow.window();
    if (!mainWindow.rendererReady() || !window?.isVisible() || window.isMinimised()) return;
    const mine = untold.filter((one) => one.owner === owner());
    if (mine.length === 0) return;
    untold = untold.filter((one) => !mine.includes(one));
    if (untold.length === 0) for (const stop of stops.splice(0)) stop();
    const texts = mine.flatMap(({ text }) => text ?? []);
    const count = mine.length - texts.length;
    mainWindow.send('recovered', { count, ...(texts.length > 0 && { text: texts.join('\n\n') }) });
  }

  return (recovered) => {
    untold = [...untold, ...recovered];
    const window = mainWindow.window();
    if (stops.length === 0 && window) {
      stops = (['page-loaded', 'show', 'restore'] as const).map((name) => window.on(name, tell));
    }
    tell();
  };
}
