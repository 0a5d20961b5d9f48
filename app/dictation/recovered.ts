import type { RecorderWindow } from './recorder-window';

export interface RecoveredPorts {
  mainWindow: Pick<RecorderWindow, 'window' | 'rendererReady' | 'send'>;
}

/**
 * Tells that older recordings got through: how many stand in the journal now, and the texts of the private ones, which no
 * journal has. The window says so for seconds only: it has to be there, and in sight.
 */
export function createRecovered({ mainWindow }: RecoveredPorts): (count: number, texts: readonly string[]) => void {
  let untold: { count: number; texts: readonly string[] } = { count: 0, texts: [] };
  let stops: (() => void)[] = [];

  function tell(): void {
    const window = mainWindow.window();
    if (!mainWindow.rendererReady() || !window?.isVisible() || window.isMinimised()) return;
    for (const stop of stops.splice(0)) stop();
    const { count, texts } = untold;
    mainWindow.send('recovered', { count, ...(texts.length > 0 && { text: texts.join('\n\n') }) });
    untold = { count: 0, texts: [] };
  }

  return (count, texts) => {
    untold = { count: untold.count + count, texts: [...untold.texts, ...texts] };
    const window = mainWindow.window();
    if (stops.length === 0 && window) {
      stops = (['page-loaded', 'show', 'restore'] as const).map((name) => window.on(name, tell));
    }
    tell();
  };
}
