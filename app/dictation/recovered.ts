import type { RecorderWindow } from './recorder-window';

export interface RecoveredPorts {
  mainWindow: Pick<RecorderWindow, 'window' | 'rendererReady' | 'send'>;
}

/** Tells that older recordings got through. The window says so for seconds only: it has to be there, and in sight. */
export function createRecovered({ mainWindow }: RecoveredPorts): (count: number) => void {
  let untold = 0;
  let stops: (() => void)[] = [];

  function tell(): void {
    const window = mainWindow.window();
    if (!mainWindow.rendererReady() || !window?.isVisible() || window.isMinimised()) return;
    for (const stop of stops.splice(0)) stop();
    mainWindow.send('recovered', { count: untold });
    untold = 0;
  }

  return (count) => {
    untold += count;
    const window = mainWindow.window();
    if (stops.length === 0 && window) {
      stops = (['page-loaded', 'show', 'restore'] as const).map((name) => window.on(name, tell));
    }
    tell();
  };
}
