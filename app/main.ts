import { VERSION } from './core/constants';
import { joinAccount } from './join/account';
import { afterStart } from './join/after-start';
import { joinBase } from './join/base';
import { joinDictation } from './join/dictation';
import { joinFeatures } from './join/features';
import { joinMessages } from './join/messages';
import type { Late, Launched, Program } from './join/program';
import { joinWindows } from './join/windows';
import { warmCleaner } from './models/cleaning/warm';
import { rehearse } from './rehearsal';
import { buildMenu } from './window/application-menu';

function join(launched: Launched): Program {
  const late: Late = () => program;
  const base = joinBase(launched, late);
  const withAccount = { ...base, ...joinAccount(base, late) };
  const withFeatures = { ...withAccount, ...joinFeatures(withAccount, late) };
  const withDictation = { ...withFeatures, ...joinDictation(withFeatures, late) };
  const withWindows = { ...withDictation, ...joinWindows(withDictation, late) };
  const program = { ...withWindows, messages: joinMessages(withWindows) };
  return program;
}

/** In place of a start: would this version come up here? */
export const tryOut = (launched: Launched): void => rehearse(join(launched));

/** Everything that happens at the start and at the quit, in its order. */
export function start(launched: Launched): void {
  const { logger, shell, automatedRun } = launched;
  logger.info(`Murvo ${VERSION} (${shell.app.shellName} ${shell.app.shellVersion})`);
  // One wrong turn must not cost what somebody is saying.
  process.on('uncaughtException', (failure) => logger.error(failure?.stack ?? failure));

  const program = join(launched);
  const { background, userData, platform, settings, deviceIdentity, session, account } = program;
  const { calls, dictation, triggers, mainWindow, environment, tray, pill, updates } = program;

  triggers.moveReservedShortcut();
  deviceIdentity.load(userData);
  logger.info(`Murvo starting; userData=${userData}`);
  dictation.pruneKept();
  session.checkKeyring();
  platform.applyWindowModel();
  buildMenu(shell.menus, platform.id);
  mainWindow.create();
  pill.create();
  tray.create();
  environment.startActivation();
  if (!automatedRun && settings.current().launchAtLogin === true) platform.applyLaunchAtLogin(true);
  environment.startGrantWatch();
  triggers.startPlatformPushToTalk();
  updates.startUpdateChecks();
  shell.app.onAnyWindowFocused(() => {
    environment.recheckEnvironment();
    environment.startGrantWatch();
    triggers.startPlatformPushToTalk();
    if (account.state() === 'unreachable') background('looking for the service', account.pollHealth);
  });
  shell.app.onHostRestarted(({ recovered, reason }) => {
    // Another program may have been quicker to take the shortcut.
    if (recovered) triggers.registerToggleHotkey();
    else if (!mainWindow.hasStood()) launched.giveUp(reason);
    // Without a display nobody could reach this copy, and it would turn away every later one.
    else shell.app.quit();
  });
  shell.app.onSecondLaunch((commandLine) => {
    // For a shortcut of the system's own, where it lets programs have none.
    if (!commandLine.includes('--toggle')) return mainWindow.show();
    triggers.pressedForUs();
    dictation.recording.toggleRecording();
  });
  shell.app.onActivated(mainWindow.show);
  session.restore();
  background('the first check', account.checkAtStart);
  shell.secrets.onUnlockedLate(() => {
    session.keyringUnlocked();
    environment.pushEnvironment();
    background('the account', account.refreshAccount);
  });

  shell.app.onQuitBegins(dictation.leave);
  shell.app.holdQuitWhile(dictation.recording.pageHoldsSpeech);
  // The process ends right behind them: none may leave anything for later.
  const lastSteps = [
    // One that was too slow to hand its recording over has gone with its window.
    dictation.pageDied,
    shell.shortcuts.unregisterAll,
    triggers.stopUiohook,
    calls.endAll,
    account.stopHealthPolling,
    environment.stop,
    triggers.stopPlatformPushToTalk,
    updates.installOnQuit,
  ];
  shell.app.onAboutToQuit(() => {
    for (const step of lastSteps) background('the end', step);
  });
  program.tidyAtRest();
  afterStart({
    logger,
    app: shell.app,
    session,
    warmLocal: dictation.warmLocal,
    warmCleaner,
    hasCallSoundLeft: calls.hasSoundLeft,
    clearCallSound: calls.clearLeftovers,
  });
}
