import path from 'node:path';
import { createAccountState } from '../account/account-state';
import { createGoogleSignIn } from '../account/google-sign-in';
import { createSession } from '../account/session';
import { createSignIn } from '../account/sign-in';
import { GOOGLE_CLIENT_ID } from '../core/constants';
import { createDeviceIdentity } from '../core/device-identity';
import { createAddDictionaryTerm } from '../ipc/dictionary';
import { createVoiceClips } from '../ipc/voice-clips';
import { createAccountCall } from '../service/account-call';
import { createApiClient } from '../service/api-client';
import { connectionPool, createApiRequest, followNetwork } from '../service/api-request';
import { createAttachments } from '../service/attachments';
import { createAuthedCall } from '../service/replies';
import { createFetchSound } from '../service/sound-request';
import { createWordsCalls } from '../service/words-calls';
import type { AccountState } from '../shared/account';
import { createSoundFiles } from '../shell/local-files';
import type { AccountParts, Base, Late } from './program';

export function joinAccount(made: Base, late: Late): AccountParts {
  const { logger, background, shell, platform, store, texts, userData } = made;
  const settings = made.settings.current;

  const deviceIdentity = createDeviceIdentity({ logger, platform });
  const session = createSession({ logger, store, service: () => settings().apiBaseUrl });
  const pool = followNetwork(connectionPool);
  const apiRequest = createApiRequest({ logger, deviceIdentity, session, pool });
  const apiClient = createApiClient(apiRequest);

  const account = createAccountState({
    logger,
    background,
    apiClient,
    session,
    settings,
    environmentReport: () => late().environment.environmentReport(),
    grant: platform.grant,
    send: (push, payload) => late().mainWindow.send(push, payload),
    recording: {
      active: () => late().dictation.recording.recordingActive(),
      end: () => late().dictation.recording.endRecording(),
    },
    stateSet(state) {
      const { tray, pill, dictation, triggers, calls, insertion } = late();
      tray.stateSet(state);
      pill.applyHudVisibility();
      dictation.handoff.agentsFollowState(state);
      triggers.accountChanged();
      calls.accountChanged();
      // Several people may have kept calls here, and nobody can tell whose is whose: none of them loses any. Whoever signs in
      // only after them finds none.
      if (settings().olderCallsOf.length === 0) {
        const known = insertion.forMainWindow.historyApps.owners();
        const owner = session.owner();
        if (owner) known.add(owner);
        if (known.size > 0) made.settings.keep('olderCallsOf', [...known]);
      }
    },
    signedOut() {
      late().dictation.handoff.agentsSignedOut();
      late().tray.signedOut();
    },
    wakeReachableWaiters: () => late().dictation.wakeReachableWaiters(),
    resendKept: (reason) => late().dictation.resendKept(reason),
    reportLocal: () => late().dictation.reportLocal(),
    warmLocal: () => late().dictation.warmLocal(),
  });
  /** On the person's own wish. Whoever the service signs out may soon be back, and finds their call and their words. */
  function signOut(next: AccountState) {
    late().dictation.recording.abortRecordingIfActive();
    late().calls.signOut();
    account.signOut(next);
  }
  const signIn = createSignIn({ logger, texts, apiClient, session, settings, account: { ...account, signOut } });
  const googleSignIn = createGoogleSignIn({
    logger,
    texts,
    clientId: GOOGLE_CLIENT_ID,
    openExternal: shell.desktop.openExternal,
    apiClient,
    settings,
    applyLogin: signIn.applyLogin,
    refreshAccount: account.refreshAccount,
  });

  const inTheirName = { session, settings, handleUnauthorized: account.handleUnauthorized };
  const authedCall = createAuthedCall(inTheirName);
  const words = createWordsCalls({ logger, authedCall, apiClient });
  const ownWordsChanged = () => {
    if (settings().listenOn === 'local') void late().localWords.refresh(true);
  };
  createAttachments({ logger, pool, session, deviceIdentity, settings }).install(shell.schemes);
  const voiceClips = createVoiceClips(shell.app.folders.downloads);
  shell.schemes.handle('murvo-file', createSoundFiles([voiceClips.folder, path.join(userData, 'agent-voice')]));

  return {
    deviceIdentity,
    session,
    fetchSound: createFetchSound({ pool, deviceIdentity, session, settings }),
    apiRequest,
    apiClient,
    account,
    signIn,
    googleSignIn,
    accountCall: createAccountCall(inTheirName),
    authedCall,
    words,
    addDictionaryTerm: createAddDictionaryTerm({ logger, words, apiClient, ownWordsChanged }),
    ownWordsChanged,
    voiceClips,
  };
}
