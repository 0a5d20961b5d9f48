import { reasonOf } from '../core/errors';
import type { Logger } from '../core/logger';
import type { MainPushes } from '../shared/channels';
import type { ShellWindow } from '../shell/contract';

const RECORDER_WINDOW_MS = 4000;

/** The window whose page records. */
export interface RecorderWindow {
  /** Null before it is made and after its end. */
  window(): ShellWindow | null;
  rendererReady(): boolean;
  /** Loads a page that has died again. */
  revive(): void;
  create(options: { hidden: boolean }): void;
  show(): void;
  send<Push extends keyof MainPushes>(push: Push, payload: MainPushes[Push]): void;
}

export interface RecorderWindowPorts {
  logger: Pick<Logger, 'info' | 'warn'>;
  mainWindow: Pick<RecorderWindow, 'window' | 'rendererReady' | 'revive' | 'create'>;
}

/** Gives the page that records: true as soon as it is there, false when it does not come up. */
export function createRecorderWindow({ logger, mainWindow }: RecorderWindowPorts): () => Promise<boolean> {
  let recorderWindowPending: Promise<boolean> | null = null;

  async function comesUp(): Promise<boolean> {
    mainWindow.revive();
    if (!mainWindow.window()) {
      logger.info('no window to record with; building one hidden');
      mainWindow.create({ hidden: true });
    }
    const window = mainWindow.window();
    if (!window) return false;
    return new Promise((resolve) => {
      const decide = (isUp: boolean) => () => {
        clearTimeout(timer);
        for (const stop of stops) stop();
        resolve(isUp);
      };
      const stops = [
        window.on('page-loaded', decide(true)),
        window.on('page-failed', decide(false)),
        window.on('page-gone', decide(false)),
        window.on('destroyed', decide(false)),
      ];
      const timer = setTimeout(() => {
        logger.warn(`window did not come up within ${RECORDER_WINDOW_MS}ms`);
        decide(false)();
      }, RECORDER_WINDOW_MS);
    });
  }

  return () => {
    if (mainWindow.rendererReady()) return Promise.resolve(true);
    recorderWindowPending ??= comesUp()
      .catch((failure) => {
        logger.warn(`window could not be built: ${reasonOf(failure)}`);
        return false;
      })
      .finally(() => {
        recorderWindowPending = null;
      });
    return recorderWindowPending;
  };
}
