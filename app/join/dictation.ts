import path from 'node:path';
import { createDictation } from '../dictation';
import { createLostSound } from '../dictation/lost-sound';
import { createTriggers } from '../dictation/triggers';
import { createInsertion } from '../insertion';
import { createKeyGate } from '../insertion/key-gate';
import type { HoldsBack } from '../platform/contract';
import { createSoundServer } from '../platform/sound-server';
import type { AccountParts, Base, DictationParts, Features, Late } from './program';

export function joinDictation(made: Base & AccountParts & Features, late: Late): DictationParts {
  const { logger, background, shell, platform, ownSession, settings, texts, userData, hosts } = made;
  const { account, session, apiClient, agents, calls } = made;
  const { t } = texts;
  const gate = createKeyGate(ownSession);
  const holdsBack: HoldsBack = (down) => {
    if (gate.isShut()) return 'the screen is locked';
    return triggers.holdsBack(down) ? 'a key is down' : null;
  };

  const insertion = createInsertion({
    logger,
    background,
    userData,
    hosts,
    platform: {
      ...platform,
      sendChord: (chord, hasMoved = () => null) =>
        gate.pass(() =>
          triggers.pastShortcut(chord, () => platform.sendChord(chord, (down) => holdsBack(down) ?? hasMoved())),
        ),
      sendUndo: () => gate.pass(() => triggers.sendKeys(platform.sendUndo)),
      typeText(text) {
        const type = () => triggers.sendKeys(() => platform.typeText(text, holdsBack));
        return gate.pass(() => (/[\r\n]/.test(text) ? dictation.recording.pastEnter(type) : type()));
      },
    },
    settings: settings.current,
    session,
    store: made.store,
    apiClient,
    handleUnauthorized: account.handleUnauthorized,
    systemClipboard: shell.clipboard,
    keysInUse: () => triggers.keysInUse() ?? dictation.recording.heldRecording(),
    processingStartedAt: () => dictation.processingStartedAt(),
    touches: () => triggers.touches(),
    looksLocked: ownSession.looksLocked,
    windowSwallowsKeys: () => late().mainWindow.swallowsKeys(),
    pasteError: () => late().mainWindow.send('paste-error', { message: '' }),
    tray: { refresh: () => late().tray.refresh(), isOwn: () => late().tray.isOwn() },
    ownProcesses: shell.app.processIds,
    hideMainWindow: () => late().mainWindow.window()?.hide(),
  });

  const dictation = createDictation({
    logger,
    t,
    userData,
    settings: settings.current,
    session,
    account,
    apiRequest: made.apiRequest,
    apiClient,
    platform,
    ownSession,
    agents,
    reply: calls,
    ear: made.models.ear,
    words: made.localWords,
    accountCall: made.accountCall,
    mainWindow: {
      window: () => late().mainWindow.window(),
      rendererReady: () => late().mainWindow.rendererReady(),
      revive: () => late().mainWindow.revive(),
      create: (options) => late().mainWindow.create(options),
      show: () => late().mainWindow.show(),
      send: (push, payload) => late().mainWindow.send(push, payload),
    },
    shortcuts: shell.shortcuts,
    lostSound: createLostSound({ logger, sound: createSoundServer(), app: shell.app }),
    playSound: (name) => {
      if (settings.current().playSounds) platform.playSound(name);
    },
    triggers: {
      recordingTrigger: () => triggers.recordingTrigger(),
      resetPttState: () => triggers.resetPttState(),
    },
    setLastDictation: (last) => late().pill.setLastDictation(last),
    rememberLangPair: settings.rememberLangPair,
    pill: {
      sendHud(...state) {
        made.tidyAtRest();
        late().pill.sendHud(...state);
      },
      hudLastState: () => late().pill.hudLastState(),
      clearHudDoneTimer: () => late().pill.clearHudDoneTimer(),
      isUnderHand: () => late().pill.isUnderHand(),
      armHudDoneTimer: (ms) => late().pill.armHudDoneTimer(ms),
      dictationMuted: () => late().pill.dictationMuted(),
      hudLevel: (bars) => late().pill.hudLevel(bars),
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
    isSignedIn: () => session.token() !== null,
    hookScript: path.join(hosts, 'input-hook.js'),
    send: (push, accel) => late().mainWindow.send(push, accel),
    pushEnvironment: () => late().environment.pushEnvironment(),
  });

  return { insertion, dictation, triggers };
}
