import path from 'node:path';
import { createBackground } from '../core/background';
import { createTexts, textsIn } from '../core/i18n';
import { createRest } from '../core/rest';
import { createSettings } from '../core/settings';
import { createStore } from '../core/store';
import { create as createPlatform } from '../platform';
import { createOwnSession } from '../platform/own-session';
import { createX11Input } from '../platform/x11-input';
import type { Base, Late, Launched } from './program';

export function joinBase(launched: Launched, late: Late): Base {
  const { program, logger, shell } = launched;
  const { userData } = shell.app.folders;
  const background = createBackground(logger);
  const openedAtLogin = shell.loginItem.openedThisLaunch();
  const startedAtLogin = openedAtLogin || shell.app.arguments.includes('--autostart');
  if (openedAtLogin) logger.info('opened at login: the window stays in the menu bar');

  const platform = createPlatform({
    logger,
    x11Input: createX11Input(),
    settings: () => settings.current(),
    appDir: program,
    launch: shell.app.command,
    // Tests have no such device, or must not press its keys.
    keyDevice: process.env.MURVO_KEY_DEVICE || '/dev/uinput',
    shell,
  });
  const store = createStore({
    logger,
    keyring: { available: shell.secrets.canEncrypt, encrypt: shell.secrets.encrypt, decrypt: shell.secrets.decrypt },
    defaultShortcut: platform.defaultToggleHotkey,
  });
  store.init(userData);
  const settings = createSettings({
    logger,
    store,
    pushState: (asker) => late().account.pushState(asker),
    pushEnvironment: () => late().environment.pushEnvironment(),
    refreshTray: () => late().tray.refresh(),
    applyWindowGround() {
      late().mainWindow.applyGround();
      late().pill.followTheme();
    },
    applyHudVisibility: () => late().pill.applyHudVisibility(),
    applyLaunchAtLogin: (enabled) => platform.applyLaunchAtLogin(enabled === true),
    persistClipboard: () => late().insertion.clips.persistClipboard(),
    registerToggleHotkey: () => late().triggers.registerToggleHotkey(),
    startUiohook: () => background('the input hook', late().triggers.startUiohook),
    startPlatformPushToTalk: () => late().triggers.startPlatformPushToTalk(),
    stopPlatformPushToTalk: () => late().triggers.stopPlatformPushToTalk(),
    endHeldRecording: () => late().triggers.endHeldRecording(),
    recheckService: () => late().account.recheckService(),
    get calls() {
      return late().calls;
    },
  });
  settings.load();

  return {
    ...launched,
    background,
    userData,
    hosts: path.join(program, 'hosts'),
    startedAtLogin: () => startedAtLogin,
    platform,
    ownSession: createOwnSession({ logger, sessionType: platform.sessionType }),
    store,
    settings,
    tidyAtRest: createRest({ isBusy: () => late().pill.hudLastState() !== 'idle', tidy: shell.app.tidy }),
    texts: createTexts(() => settings.current().uiLanguage, textsIn(path.join(program, 'texts'), logger)),
  };
}
