import path from 'node:path';
import type { AccountStateMachine } from '../account/account-state';
import type { Agents } from '../agents';
import type { Logger } from '../core/logger';
import type { AutoPaste } from '../insertion/auto-paste';
import type { TextInsertion } from '../insertion/insert';
import type { ApiClient } from '../service/api-client';
import type { ApiRequest } from '../service/api-request';
import type { Settings } from '../shared/settings';
import { type AgentHandoffPorts, createAgentHandoff } from './agent-handoff';
import { createDictate, type DictatePorts } from './dictate';
import { createKept } from './kept';
import { createLiveTakes } from './live-takes';
import { createLocalDictation, type LocalDictationPorts } from './local';
import { createOutcome, type OutcomePorts } from './outcome';
import { PendingStore } from './pending';
import { createRecording, type RecordingPorts } from './recording';
import { createRecovered } from './recovered';
import { createDictationRequest } from './request';
import { createResend } from './resend';
import { createTakes } from './take';

export interface DictationPorts
  extends Pick<
      RecordingPorts,
      | 'lostSound'
      | 'mainWindow'
      | 'shortcuts'
      | 'playSound'
      | 'triggers'
      | 'ownSession'
      | 'prepareCodeWords'
      | 'prepareInsertion'
    >,
    Pick<OutcomePorts, 'iconFor' | 'isOnClipboard' | 'rememberHistoryFacts' | 'setLastDictation'>,
    Pick<AgentHandoffPorts, 'platform'>,
    Pick<DictatePorts, 'rememberLangPair'>,
    Pick<LocalDictationPorts, 'ear' | 'words' | 'accountCall' | 'rememberHistoryApp'> {
  logger: Logger;
  t(key: string): string;
  userData: string;
  settings(): Settings;
  session: { token(): string | null; email(): string | null; owner(): string | null };
  account: Pick<
    AccountStateMachine,
    'state' | 'accountCanAct' | 'setState' | 'reachable' | 'refreshAccount' | 'handleUnauthorized' | 'pollHealth'
  >;
  apiRequest: ApiRequest;
  apiClient: Pick<ApiClient, 'dictate'> & LocalDictationPorts['apiClient'];
  pill: RecordingPorts['pill'] & OutcomePorts['pill'];
  insertion: Pick<TextInsertion, 'notePasteTarget' | 'pastedAt'>;
  paste: AutoPaste;
  agents: Agents;
  reply: RecordingPorts['reply'];
}

export type Dictation = ReturnType<typeof createDictation>;

/** The road from the key to the text: everything between the triggers, the page that records, and the insertion. */
export function createDictation(ports: DictationPorts) {
  const { logger, session, account, insertion, mainWindow, agents } = ports;
  const { owner } = session;
  const takes = createTakes();
  const kept = createKept(new PendingStore(path.join(ports.userData, 'pending')), owner);
  const handoff = createAgentHandoff({
    ...ports,
    recordingActive: () => takes.open() !== null,
    ownsPill: takes.ownsPill,
    hudLastState: ports.pill.hudLastState,
    autoPasteBusy: ports.paste.busy,
    pastedAt: insertion.pastedAt,
  });
  const outcome = createOutcome({
    ...ports,
    takes,
    owner,
    pastedAt: insertion.pastedAt,
    keptForRetry: kept.keptForRetry,
    waitsForRetry: kept.waitsForRetry,
  });
  const recording = createRecording({
    ...ports,
    takes,
    outcome,
    owner,
    accountState: account.state,
    pollHealth: account.pollHealth,
    warmLocal: () => local.warm(),
    isSignedIn: () => session.token() !== null,
    recordingStarted: () => agents.desk.recordingStarted(),
    notePasteTarget: insertion.notePasteTarget,
    noteDictatedApp: handoff.noteDictatedApp,
  });
  const liveTakes = createLiveTakes({ ...ports, kept, accountCanAct: account.accountCanAct });
  let leaving = false;
  const dictate = createDictate({
    ...ports,
    leaving: () => leaving,
    owner,
    outcome,
    kept,
    send: createDictationRequest({ ...ports, outcome, kept, handleUnauthorized: account.handleUnauthorized }),
    recordingEnded: recording.recordingEnded,
    claimLiveTake: liveTakes.claimLiveTake,
    handoff,
    autoPaste: ports.paste.autoPaste,
  });
  const local = createLocalDictation({
    ...ports,
    leaving: () => leaving,
    owner,
    outcome,
    kept,
    handoff,
    recordingEnded: recording.recordingEnded,
    autoPaste: ports.paste.autoPaste,
    handleDictate: dictate.handleDictate,
  });
  const resendKept = createResend({
    ...ports,
    kept,
    takes,
    outcome,
    owner,
    accountCanAct: account.accountCanAct,
    handleDictate: dictate.handleDictate,
    canHear: local.canHear,
    hearKept: local.hearKept,
    tellRecovered: createRecovered({ mainWindow, owner }),
  });

  return {
    requests: { ...recording.requests, ...liveTakes.requests, ...dictate.requests, ...local.requests },
    oneWays: { ...recording.oneWays, ...liveTakes.oneWays, ...local.oneWays },
    recording,
    handoff,
    resendKept,
    /** What the page had streamed until then goes to the disk, and out with the next look for the service. */
    pageDied(): void {
      for (const take of [...takes.handingOver(), takes.open()]) {
        if (!take?.heard) continue;
        const spoken = liveTakes.claimSpoken(take.number) ?? local.claimSpoken(take.number);
        if (!spoken) continue;
        const { audio, kind, ...opts } = spoken;
        const of = take.owner ? { owner: take.owner } : {};
        kept.pendingStore.keep(audio, { opts, recordedAt: take.recordedAt, ...of }, kind);
        logger.info(`the page had sent ${Math.round(audio.byteLength / 1024)} KB of what was said; kept`);
      }
      recording.pageDied();
    },
    /** The program quits: what is being said goes to the disk, and out after the next start. */
    leave(): void {
      leaving = true;
      recording.endRecording();
    },
    /** At the start: what nobody could send in a week is given up. */
    pruneKept(): void {
      const dropped = kept.pendingStore.prune().length;
      const left = kept.pendingStore.list().length;
      if (left + dropped === 0) return;
      const tooOld = dropped > 0 ? `, ${dropped} too old, dropped` : '';
      logger.info(`kept recordings from before: ${left} to send${tooOld}`);
    },
    /** What the pill asks and commands. */
    forPill: {
      recordingActive: recording.recordingActive,
      endRecording: recording.endRecording,
      abortRecordingIfActive: recording.abortRecordingIfActive,
      toggleRecording: recording.toggleRecording,
      rest: outcome.rest,
      keptForRetry: kept.keptForRetry,
      resendKept,
      answerDueAt: () => takes.waitedFor()?.answerDueAt ?? 0,
      stopWaiting: takes.stopWaiting,
    },
    wakeReachableWaiters() {
      kept.wakeReachableWaiters();
      agents.client.nudge();
    },
    processingStartedAt: takes.processingStartedAt,
    reportLocal: local.report,
    warmLocal: local.warm,
  };
}
