import type { Logger } from '../core/logger';
import type { MainPushes } from '../shared/channels';
import { readChoices } from './choices';
import type { Dictate } from './dictate';
import type { Kept } from './kept';
import type { Outcome } from './outcome';
import { AUTO_TRIES_MAX, type KeptEntry, type KeptRecording } from './pending';
import type { Takes } from './take';

export interface ResendPorts {
  logger: Pick<Logger, 'info'>;
  t(key: string): string;
  kept: Kept;
  takes: Takes;
  outcome: Pick<Outcome, 'busy' | 'rest'>;
  accountCanAct(): boolean;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
  handleDictate: Dictate['handleDictate'];
  send(push: 'recovered', payload: MainPushes['recovered']): void;
}

/** Sends what is still on disk. `manual`: the person asked for it. */
export function createResend(ports: ResendPorts) {
  const { logger, kept, takes, owner } = ports;
  const { pendingStore, keptInFlight } = kept;
  /** Once bound for the window, a recording stays so, even when a failed try makes it the one that Retry sends. */
  const forWindow = new Set<string>();
  const runSince = Date.now();
  let resendingKept = false;

  /** Nobody's dictation waits, or loses the pill, for an old recording. */
  const isInTheWay = (manual: boolean) => (manual ? takes.open() !== null : takes.isBusy()) || !ports.accountCanAct();

  /** What an earlier run has put off no longer stands on the pill for the person to send: it gets one more try. */
  const isDue = ({ attempts, lastTriedAt }: KeptRecording) => attempts < AUTO_TRIES_MAX || lastTriedAt < runSince;

  function queue(ownId: string | null, manual: boolean): KeptEntry[] {
    const waiting = pendingStore
      .list()
      .filter(({ id }) => !keptInFlight.has(id))
      .filter(({ meta }) => manual || isDue(meta))
      .filter(({ meta }) => meta.owner === undefined || meta.owner === owner());
    return [...waiting.filter(({ id }) => id === ownId), ...waiting.filter(({ id }) => id !== ownId)];
  }

  /** Gives whether a text has come that nobody sees arrive. */
  async function resend({ id, meta }: KeptEntry, isOwn: boolean): Promise<boolean> {
    const recording = pendingStore.read(id);
    if (!recording) {
      pendingStore.forget(id);
      return false;
    }
    if (isOwn) kept.clearKeptForRetry();
    const take = takes.resent(meta.owner ?? owner());
    ports.outcome.busy(take, ports.t('hudRetrying'));
    const choices = readChoices(meta.opts);
    // Nobody knows where the cursor was when an older one was spoken.
    if (!isOwn || choices.keepInApp) forWindow.add(id);
    const keepInApp = forWindow.has(id);
    const reply = await ports.handleDictate(recording, { ...choices, keepInApp, keptId: id, take });
    return reply.ok && keepInApp;
  }

  return async function resendKept(why: string, manual = false): Promise<void> {
    if (resendingKept || isInTheWay(manual)) return;
    const ownId = kept.keptForRetry();
    const entries = queue(ownId, manual);
    if (entries.length === 0) return;
    resendingKept = true;
    logger.info(`sending kept recordings (${why}): ${entries.length}`);
    let recovered = 0;
    try {
      for (const entry of entries) {
        if (isInTheWay(manual)) break;
        if (await resend(entry, entry.id === ownId)) recovered += 1;
      }
    } finally {
      resendingKept = false;
      if (recovered > 0) ports.send('recovered', { count: recovered });
    }
  };
}
