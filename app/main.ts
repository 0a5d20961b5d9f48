import path from 'node:path';
import { createAccountState } from './account/account-state';
import { createGoogleSignIn } from './account/google-sign-in';
import { createSession } from './account/session';
import { createSignIn } from './account/sign-in';
import { agentsOff } from './agents';
import { callsOff } from './calls';
import { createBackground } from './core/background';
import { GOOGLE_CLIENT_ID, UPDATE_FEED_URL, UPDATE_KEY, VERSION } from './core/constants';
import { createDeviceIdentity } from './core/device-identity';
import { startHooks } from './core/hooks';
import { createTexts } from './core/i18n';
import type { Logger } from './core/logger';
import { createSettings } from './core/settings';
import { createStore } from './core/store';
import { createDictation } from './dictation';
import { createTriggers } from './dictation/triggers';
import { createInsertion } from './insertion';
import { createMainHandlers } from './ipc';
import { createAddDictionaryTerm } from './ipc/dictionary';
import { mainMessages } from './ipc/registry';
import { createVoiceClips } from './ipc/voice-clips';
import { cleanerOff, modelsOff } from './models';
import { warmCleaner } from './models/warm-cleaner';
import { createPill } from './pill';
import { create as createPlatform } from './platform';
import { createTrayItem, panelHasTray, wanted as wantsTrayItem } from './platform/tray-linux';
import { createX11Input } from './platform/x11-input';
import { createApiClient } from './service/api-client';
import { connectionPool, createApiRequest } from './service/api-request';
import { createAttachments } from './service/attachments';
import { createAuthedCall } from './service/replies';
import { createWordsCalls } from './service/words-calls';
import type { Shell } from './shell/contract';
import { createSoundFiles } from './shell/local-files';
import { buildMenu } from './window/application-menu';
import { createEnvironment } from './window/environment';
import { createMainWindow } from './window/main-window';
import { createTray } from './window/tray';
import { createTrayIcons } from './window/tray-icon';
import { createUpdates } from './window/updates';
import { createUpdateService } from './window/updates-service';

export interface Launched {
  /** The folder of the built program. */
  program: string;
  automatedRun: boolean;
  logger: Logger;
  shell: Shell;
}

export function start({ program, automatedRun, logger, shell }: Launched): void {
  const background = createBackground(logger);
  const { userData } = shell.app.folders;
  const hosts = path.join(program, 'hosts');
  let startedAtLogin = shell.app.arguments.includes('--autostart');
  let quitting = false;
  shell.app.onQuitBegins(() => {
    quitting = true;
  });

  logger.info(`Murvo ${VERSION} (${shell.app.shellName} ${shell.app.shellVersion})`);
  // One wrong turn must not cost what somebody is saying.
  process.on('uncaughtException', (failure) => logger.error(failure?.stack ?? failure));

  const platform = createPlatform({
    logger,
    x11Input: createX11Input(),
    settings: () => settings.current(),
    appDir: program,
    launch: shell.app.command,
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
    pushState: (asker) => account.pushState(asker),
    pushEnvironment: () => environment.pushEnvironment(),
    refreshTray: () => tray.refresh(),
    applyWindowGround: () => mainWindow.applyGround(),
    applyHudVisibility: () => pill.applyHudVisibility(),
    applyLaunchAtLogin: (enabled) => platform.applyLaunchAtLogin(enabled === true),
    persistClipboard: () => clips.persistClipboard(),
    registerToggleHotkey: () => triggers.registerToggleHotkey(),
    startUiohook: () => background('the input hook', triggers.startUiohook),
    startPlatformPushToTalk: () => triggers.startPlatformPushToTalk(),
    stopPlatformPushToTalk: () => triggers.stopPlatformPushToTalk(),
    endHeldRecording: () => triggers.endHeldRecording(),
    recheckService: () => account.recheckService(),
    calls: callsOff,
  });
  settings.load();
  const current = settings.current;
  const texts = createTexts(() => current().uiLanguage);

  const deviceIdentity = createDeviceIdentity({ logger, platform });
  const session = createSession({ logger, store });
  const pool = connectionPool();
  const apiRequest = createApiRequest({ logger, deviceIdentity, session, pool });
  const apiClient = createApiClient(apiRequest);

  const account = createAccountState({
    logger,
    background,
    apiClient,
    session,
    settings: current,
    environmentReport: () => environment.environmentReport(),
    grant: platform.grant,
    send: (push, payload) => mainWindow.send(push, payload),
    recording: {
      active: () => dictation.recording.recordingActive(),
      abort: () => dictation.recording.abortRecordingIfActive(),
      end: () => dictation.recording.endRecording(),
    },
    stateSet(state) {
      tray.stateSet(state);
      pill.applyHudVisibility();
      dictation.handoff.agentsFollowState(state);
    },
    signedOut() {
      dictation.handoff.agentsSignedOut();
      tray.signedOut();
    },
    wakeReachableWaiters: () => dictation.wakeReachableWaiters(),
    resendKept: (reason) => dictation.resendKept(reason),
    reportLocal: () => {},
    warmLocal: () => {},
  });
  const signIn = createSignIn({ logger, texts, apiClient, session, settings: current, account });
  const googleSignIn = createGoogleSignIn({
    logger,
    texts,
    clientId: GOOGLE_CLIENT_ID,
    openExternal: shell.desktop.openExternal,
    apiClient,
    settings: current,
    applyLogin: signIn.applyLogin,
    refreshAccount: account.refreshAccount,
  });
  const authedCall = createAuthedCall({ session, settings: current, handleUnauthorized: account.handleUnauthorized });
  const words = createWordsCalls({ logger, authedCall, apiClient });
  const addDictionaryTerm = createAddDictionaryTerm({ logger, words, apiClient });
  createAttachments({ logger, pool, session, deviceIdentity, settings: current }).install(shell.schemes);
  const voiceClips = createVoiceClips(shell.app.folders.downloads);
  shell.schemes.handle('murvo-file', createSoundFiles([voiceClips.folder, path.join(userData, 'agent-voice')]));

  const mainWindow = createMainWindow({
    shell,
    logger,
    platform,
    theme: () => current().theme,
    messages: {
      request: (...message) => messages.request(...message),
      send: (...message) => messages.send(...message),
    },
    startedAtLogin: () => startedAtLogin,
    quitting: () => quitting,
    pageDied: () => dictation.pageDied(),
    visibilityChanged: () => pill.applyHudVisibility(),
    pageLoaded() {
      environment.forgetPushed();
      account.forgetPushed();
      environment.pushEnvironment();
      updates.tellAgain();
      background('the first check', account.checkAfterPageLoad);
    },
    pageLeft: () => triggers.endCapture(),
  });

  const insertion = createInsertion({
    logger,
    background,
    t: texts.t,
    userData,
    hosts,
    platform: {
      ...platform,
      sendChord: (chord) => triggers.pastShortcut(chord, () => platform.sendChord(chord)),
      typeText: (text) => dictation.recording.pastEnter(() => platform.typeText(text)),
    },
    settings: current,
    session,
    store,
    apiClient,
    handleUnauthorized: account.handleUnauthorized,
    systemClipboard: shell.clipboard,
    keysInUse: () => triggers.keysInUse() ?? dictation.recording.heldRecording(),
    processingStartedAt: () => dictation.processingStartedAt(),
    pasteError: (message) => mainWindow.send('paste-error', { message }),
    tray: { refresh: () => tray.refresh(), isOwn: () => tray.isOwn() },
    ownProcesses: shell.app.processIds,
    hideMainWindow: () => mainWindow.window()?.hide(),
  });
  const { clips, copy } = insertion;

  const dictation = createDictation({
    logger,
    t: texts.t,
    userData,
    settings: current,
    session,
    account,
    apiRequest,
    apiClient,
    platform,
    mainWindow,
    shortcuts: shell.shortcuts,
    playSound: (name) => {
      if (current().playSounds) platform.playSound(name);
    },
    triggers: {
      recordingTrigger: () => triggers.recordingTrigger(),
      resetPttState: () => triggers.resetPttState(),
    },
    warmLocal: () => {},
    setLastDictation: (last) => pill.setLastDictation(last),
    rememberLangPair: settings.rememberLangPair,
    pill: {
      sendHud: (...state) => pill.sendHud(...state),
      hudLastState: () => pill.hudLastState(),
      clearHudDoneTimer: () => pill.clearHudDoneTimer(),
      armHudDoneTimer: (ms) => pill.armHudDoneTimer(ms),
      dictationMuted: () => pill.dictationMuted(),
      hudLevel: (bars) => pill.hudLevel(bars),
    },
    ...insertion.forDictation,
  });
  const triggers = createTriggers({
    logger,
    background,
    platform,
    settings,
    shortcuts: shell.shortcuts,
    recording: dictation.recording,
    hookScript: path.join(hosts, 'input-hook.js'),
    send: mainWindow.send,
    pushEnvironment: () => environment.pushEnvironment(),
  });
  const environment = createEnvironment({
    logger,
    background,
    platform,
    settings,
    session,
    triggers,
    send: mainWindow.send,
    pushState: account.pushState,
    watchClipboard: clips.startClipboardWatch,
  });

  const icons = createTrayIcons({ shell, logger, platform: platform.id });
  const tray = createTray({
    logger,
    background,
    t: texts.t,
    settings: current,
    session,
    icon: icons.trayIcon,
    colours: shell.colours,
    createItem: wantsTrayItem() ? createTrayItem : undefined,
    trayComes: panelHasTray(),
    trays: platform.id === 'linux' ? undefined : shell.trays,
    getRoles: words.handleGetRoles,
    getModels: words.handleGetModels,
    setModel: words.handleSetModel,
    startedAtLogin: () => startedAtLogin,
    recording: dictation.recording.recordingActive,
    clips: clips.clipboardHistory,
    saveOne: settings.saveOne,
    copy,
    persistClipboard: clips.persistClipboard,
    toggleRecording: dictation.recording.toggleRecording,
    showMainWindow: mainWindow.show,
    openTab: mainWindow.openTab,
    applyPillVisibility: () => pill.applyHudVisibility(),
    signOut: signIn.doLogout,
    quit: shell.app.quit,
  });

  const pill = createPill({
    shell,
    logger,
    background,
    platform,
    t: texts.t,
    settings,
    session,
    account,
    authedCall,
    apiClient,
    words,
    mainWindow,
    tray,
    pushToTalkRuns: triggers.platformPttStarted,
    dictation: dictation.forPill,
    insert: insertion.insert,
    copy,
    recentClips: clips.recentClips,
    addDictionaryTerm,
  });

  const updates = createUpdates({
    logger,
    app: shell.app,
    platform,
    openService: () =>
      createUpdateService({
        feed: UPDATE_FEED_URL,
        publicKey: UPDATE_KEY,
        version: VERSION,
        userData,
        runsFrom: path.dirname(program),
        run: platform.run,
      }),
    send: mainWindow.send,
  });

  const handlers = createMainHandlers({
    logger,
    background,
    t: texts.t,
    settings,
    session,
    account,
    signIn,
    googleSignIn,
    authedCall,
    apiClient,
    words,
    addDictionaryTerm,
    shell,
    mainWindow,
    pool,
    deviceIdentity,
    voiceClips,
    platform,
    agents: agentsOff,
    agentSpeechPlayed: dictation.handoff.agentSpeechPlayed,
    calls: callsOff,
    models: modelsOff,
    recording: dictation.recording,
    ...insertion.forMainWindow,
    appIconImage: icons.appIconImage,
    applyPillVisibility: pill.applyHudVisibility,
    installUpdate: updates.installUpdate,
  });
  const messages = mainMessages(
    { ...handlers.requests, ...environment.requests, ...triggers.requests, ...clips.requests, ...dictation.requests },
    { ...handlers.oneWays, ...dictation.oneWays },
    logger,
  );

  triggers.moveReservedShortcut();
  deviceIdentity.load(userData);
  logger.info(`Murvo starting; userData=${userData}`);
  dictation.pruneKept();
  session.checkKeyring();
  platform.applyWindowModel();
  if (!startedAtLogin && shell.loginItem.openedThisLaunch()) {
    startedAtLogin = true;
    logger.info('opened at login: the window stays in the menu bar');
  }
  buildMenu(shell.menus, platform.id);
  mainWindow.create();
  pill.create();
  tray.create();
  environment.startActivation();
  if (!automatedRun && current().launchAtLogin === true) platform.applyLaunchAtLogin(true);
  environment.startGrantWatch();
  triggers.startPlatformPushToTalk();
  updates.startUpdateChecks();
  shell.app.onAnyWindowFocused(() => {
    environment.recheckEnvironment();
    environment.startGrantWatch();
    triggers.startPlatformPushToTalk();
    if (account.state() === 'unreachable') background('looking for the service', account.pollHealth);
  });
  shell.app.onHostRestarted(({ recovered }) => {
    // Another program may have been quicker to take the shortcut.
    if (recovered) triggers.registerToggleHotkey();
    // Without a display nobody could reach this copy, and it would turn away every later one.
    else shell.app.quit();
  });
  shell.app.onSecondLaunch(mainWindow.show);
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
  const lastSteps = [
    // One that was too slow to hand its recording over has gone with its window.
    dictation.pageDied,
    shell.shortcuts.unregisterAll,
    triggers.stopUiohook,
    callsOff.endAll,
    account.stopHealthPolling,
    environment.stop,
    triggers.stopPlatformPushToTalk,
    updates.installOnQuit,
  ];
  shell.app.onAboutToQuit(() => {
    for (const step of lastSteps) background('the end', step);
  });
  startHooks({
    logger,
    app: shell.app,
    session,
    warmLocal: () => {},
    warmCleaner: () => warmCleaner(cleanerOff),
    clearCallSound: callsOff.clearLeftovers,
  });
}
