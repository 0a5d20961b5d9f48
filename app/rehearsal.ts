import type { Program } from './join/program';
import { createMainWindow } from './window/main-window';

const nothing = () => {};

/**
 * Loads the window's page, unseen, and quits. The page gets an answer to its first question alone, so keys, sound,
 * service and login stay as they are.
 */
export function rehearse({ shell, logger, platform, account, giveUp }: Program): void {
  createMainWindow({
    shell,
    logger,
    platform,
    theme: () => undefined,
    messages: {
      request: (channel) => (channel === 'get-state' ? account.stateSnapshot() : new Promise(nothing)),
      send(channel, told) {
        if (channel === 'window-drawn') shell.app.quit();
        if (channel === 'renderer-error') giveUp(JSON.stringify(told));
      },
    },
    startedAtLogin: () => true,
    quitting: () => true,
    pageDied: () => giveUp('the window’s page died'),
    visibilityChanged: nothing,
    pageLoaded: nothing,
    pageLeft: nothing,
  }).create({ hidden: true });
}
