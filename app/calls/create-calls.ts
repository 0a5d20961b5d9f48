/*
 * Wires the parts of calls together and returns the one object the rest of the app talks to. The
 * parts share a core of ports, settings and log access, and `shown`, the run the session last
 * handed over, tells them which call is meant. Several parts need each other, so some are reached
 * through functions that look them up only when called; none of those may run before everything
 * here is built. The log, the detectors and the second hearing are made at their first use.
 */
import path from 'node:path';
import { quietly } from '../core/background';
import { once } from '../core/once';
import type { Calls } from '.';
import { createCloud } from './cloud';
import { createCallLog } from './log/log';
import { hasSoundLeft } from './routing/memory';
import type { CallsCore, CallsPorts } from './session/core';
import { createEars } from './session/ears';
import { createHearAgain } from './session/hear-again';
import { createLanguages } from './session/languages';
import type { CallParts } from './session/parts';
import type { CallRun } from './session/run';
import { createSession } from './session/session';
import { createStatus } from './session/status';
import { createVoices } from './session/voices';
import { createDetectors } from './sound/detector';

/** Calls: heard, written down, translated, read aloud and answered. Until the first one there are only functions. */
export function createCalls(ports: CallsPorts): Calls {
  const { logger, settings, pill, isLinux } = ports;
  let shown: CallRun | null = null;

  const callsLog = once(() =>
    createCallLog({
      folder: path.join(ports.userData, 'calls'),
      log: logger.info,
      isPrivate: () => settings.current().privateByDefault,
      owner: ports.session.owner,
      olderOf: () => settings.current().olderCallsOf,
    }),
  );
  // `shown` keeps a call after it has ended, so that it can still be looked at; this one is null
  // by then.
  const current = () => (shown?.isOn() ? shown : null);
  const ears = createEars(ports);
  const languages = createLanguages(ports);
  const core: CallsCore = {
    ...ports,
    ...ears,
    ...languages,
    current,
    shown: () => shown,
    callsLog,
    // Dictation competes for the ear only when listening happens on this computer.
    isEarTaken: () => settings.current().listenOn === 'local' && (ports.recordingActive() || ports.isWriting()),
    // `status` is declared further down: a part that called this while being created would throw.
    pushState: () => ports.send('calls-state', status.callsStatus()),
    renewPill() {
      // Only a pill that shows calls is reset; any other state belongs to somebody else.
      if (pill.hudLastState() === 'calls') pill.sendHud('idle');
    },
  };

  const detectors = once(() =>
    createDetectors({ script: path.join(ports.hosts, 'model-host.js'), model: ports.detectorModel, log: logger.info }),
  );
  const { cloud, assistant } = createCloud({
    ...core,
    canHearHere: () => ears.callsTier() !== null,
    // The voices need the cloud to be created, and the cloud needs their dubbing. Looking
    // `dubbing` up at the moment of speaking breaks that circle.
    dubSay: (...line) => dubbing.dubSay(...line),
  });
  const voices = createVoices({ ...core, cloud, createDetector: () => detectors().create() });
  const parts: CallParts = { cloud, assistant, ...voices };
  const { dubbing, replies, ownVoice } = parts;

  const status = createStatus({ ...core, ...ears, parts });
  const hearAgain = once(() => createHearAgain({ ...core, ...ears, ...status }));
  const session = createSession({
    ...core,
    ...ears,
    ...status,
    ...parts,
    detectors,
    hearAgain: (piece, call) => hearAgain().piece(piece, call),
    isHeardAgain: (call) => hearAgain().has(call),
    shows(run) {
      // The session reports its run here, and through it `current`, the log id and the closing
      // steps below find the call.
      shown = run;
    },
  });

  function stop(): void {
    session.callsStop();
    core.pushState();
  }

  return {
    ...session,
    ...replies,
    callsStatus: () => status.callsStatus(),
    callsHudInfo: status.callsHudInfo,
    callsLangLists: languages.callsLangLists,
    callsTier: ears.callsTier,
    callsTarget: languages.callsTarget,
    callsLog,
    callsLogId: () => current()?.id ?? null,
    callsSummary: assistant.callsSummary,
    callsAsk: assistant.callsAsk,
    callsOnScreen: () => current() !== null && settings.current().callsOverlay,
    stop,

    duckChanged: dubbing.duckChanged,
    replyLanguageChanged: replies.replyLanguageChanged,
    cloudTurnedOn: cloud.refresh,

    accountChanged() {
      const run = current();
      if (!run) return;
      // Signed out, or signed in again as the same person, the call goes on and only its dubbing
      // is set anew. Under another account it stops, so that one person's call doesn't run on in
      // another's name.
      if (ports.session.token() === null || run.isTheirs()) dubbing.applyDub();
      else stop();
    },
    signOut() {
      // A call that doesn't use the service goes on without an account.
      if (cloud.cloudWanted()) stop();
    },
    endAll() {
      // Asks for `shown` first: without a call, flushing would create the log just to close it.
      const flush = () => shown && callsLog().flush();
      // Whatever fails, the others have the person's sound to give back.
      for (const end of [() => shown?.capture.stop(), ownVoice.endNow, flush, dubbing.endNow, replies.endNow]) {
        quietly(end);
      }
    },
    hasSoundLeft: () => isLinux && hasSoundLeft(ports.userData),
    clearLeftovers() {
      if (!isLinux) return;
      quietly(dubbing.cleanup);
      quietly(replies.cleanup);
    },
  };
}
