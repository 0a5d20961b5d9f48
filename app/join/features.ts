import { createAgents } from '../agents';
import { callsOff } from '../calls';
import { createLocalWords } from '../dictation/local/words';
import { createModels } from '../models/create-models';
import { ApiError, NETWORK_ERROR } from '../service/answers';
import type { AccountParts, Base, Features, Late } from './program';

/** The one place where models, agents and calls join the program. */
export const joinFeatures = (made: Base & AccountParts, late: Late): Features => ({
  models: createModels({ ...made, earChanged: (status) => late().mainWindow.send('local-ear', status) }),
  localWords: createLocalWords(made),
  agents: joinAgents(made, late),
  calls: callsOff,
});

function joinAgents(made: Base & AccountParts, late: Late) {
  const { logger, background, userData, session, account, accountCall, apiRequest, fetchSound } = made;
  const settings = made.settings.current;
  const recording = () => late().dictation.recording;

  return createAgents({
    logger,
    background,
    userData,
    fetchSound,
    request: (method, path, options) =>
      accountCall(
        (base, token) => apiRequest(base, method, path, { ...options, token }),
        (failure) => {
          // With a renewed token the next try gets through.
          throw failure ?? (session.token() ? new Error(NETWORK_ERROR) : new ApiError(401, 'signed out'));
        },
      ),
    accountState: account.state,
    isMuted: () => settings().agentMuted,
    setMuted: (muted) => made.settings.saveOne('agentMuted', muted),

    insertText: (text) => late().insertion.insert(text),
    sendUndo: () => late().insertion.undo(),
    copyText: (text) => late().insertion.forMainWindow.clipboard.leave(text),
    focusedApp: () => late().dictation.handoff.focusedAppNow(),
    whenQuiet: () => late().dictation.handoff.whenQuietForAgentInsert(),

    recordingActive: () => recording().recordingActive(),
    beginRecording: () => recording().beginRecording(),
    heldByAgent: () => late().triggers.heldBy('agent'),
    cancelListening: () => recording().abortRecordingIfActive(),
    ensureRecorderWindow: () => recording().ensureRecorderWindow(),
    rest: () => late().dictation.forPill.rest(),

    pill: {
      push: (name, card) => late().pill.push(name, card),
      sendHud: (state) => late().pill.sendHud(state),
      hudLastState: () => late().pill.hudLastState(),
    },
    send: (push, payload) => late().mainWindow.send(push, payload),
  });
}
