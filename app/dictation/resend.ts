import type { Logger } from '../core/logger';
import type { DictateReply } from '../shared/dictation';
import { readChoices } from './choices';
import type { Dictate } from './dictate';
import type { Kept } from './kept';
import type { Outcome } from './outcome';
import { AUTO_TRIES_MAX, type KeptEntry } from './pending';
import type { Recovered } from './recovered';
import type { Takes } from './take';

export interface ResendPorts {
  logger: Pick<Logger, 'info'>;
  t(key: string): string;
  kept: Kept;
  takes: Takes;
  outcome: Pick<Outcome, 'busy' | 'offerRetry'>;
  accountCanAct(): boolean;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
  handleDictate: Dictate['handleDictate'];
  /** Whether this computer has a model. What it was to hear goes nowhere else. */
  canHear(): boolean;
  hearKept: Dictate['handleDictate'];
  /** To the window, as soon as somebody can see it. */
  tellRecovered(recovered: readonly Recovered[]): void;
}

/** Sends what is still on disk. `manual`: the person asked for it. */
export function createResend(ports: ResendPorts) {
  const { logger, kept, takes, owner } = ports;
  const { pendingStore, keptInFlight } = kept;
  /** Once bound for the window, a recording stays so, even when a failed try makes it the one that Retry sends. */
  const forWindow = new Set<string>();
  /** In the order in which this run has sent them in vain. */
  const failed = new Set<string>();
  /** Whose older recordings the pill has offered to send. */
  const offeredTo = new Set<string | null>();
  /** Known by name: the clock may have been set back since. */
  const ofEarlierRuns = new Set(pendingStore.list().map(({ id }) => id));
  let resendingKept = false;

  /** Nobody's dictation waits, or loses the pill, for an old recording. */
  const isInTheWay = (manual: boolean) => (manual ? takes.open() !== null : takes.isBusy()) || !ports.accountCanAct();

  /** What an earlier run has given up gets one more try. */
  const isUntried = (id: string) => ofEarlierRuns.has(id) && !failed.has(id);
  const isDue = ({ id, meta }: KeptEntry) => !meta.forPerson && (meta.attempts < AUTO_TRIES_MAX || isUntried(id));

  const waiting = (): KeptEntry[] =>
    pendingStore
      .list()
      .filter(({ id, kind }) => !keptInFlight.has(id) && (kind === 'webm' || ports.canHear()))
      .filter(({ meta }) => meta.owner === undefined || meta.owner === owner());

  /** The one just spoken first, and last what has failed already: it must not stand before the others for ever. */
  function queue(ownId: string | null, manual: boolean): KeptEntry[] {
    const order = [...failed];
    const rank = ({ id }: KeptEntry) => (id === ownId && !failed.has(id) ? -2 : order.indexOf(id));
    return waiting()
      .filter((entry) => manual || isDue(entry))
      .sort((one, other) => rank(one) - rank(other));
  }

  /**
   * The service may have taken them, so they wait for a word of the person, who is asked once a run, and once more for
   * those that could not be asked for.
   */
  function offerOlder(): void {
    if (kept.keptForRetry()) return;
    const isFirstTime = !offeredTo.has(owner());
    const newest = waiting().findLast(
      ({ id, meta }) => meta.forPerson && (kept.passedOver.has(id) || (isFirstTime && isUntried(id))),
    );
    if (!newest) return;
    offeredTo.add(owner());
    // Retry sends them all. Somebody else's still have to be asked about.
    for (const { id } of waiting()) kept.passedOver.delete(id);
    forWindow.add(newest.id);
    kept.setKeptForRetry(newest.id, owner());
    ports.outcome.offerRetry(newest.id);
  }

  async function resend({ id, kind, meta }: KeptEntry, isOwn: boolean): Promise<DictateReply | null> {
    const recording = pendingStore.read(id);
    if (!recording) {
      pendingStore.forget(id);
      return null;
    }
    if (isOwn) kept.clearKeptForRetry();
    const take = takes.resent(meta.owner ?? owner());
    ports.outcome.busy(take, ports.t(kind === 'pcm' ? 'hudWriting' : 'hudRetrying'));
    const choices = readChoices(meta.opts);
    // Nobody knows where the cursor was when an older one was spoken.
    if (!isOwn || choices.keepInApp) forWindow.add(id);
    const keepInApp = forWindow.has(id);
    const send = kind === 'pcm' ? ports.hearKept : ports.handleDictate;
    const reply = await send(recording, { ...choices, keepInApp, keptId: id, take });
    failed.delete(id);
    if (!reply.ok) failed.add(id);
    return reply;
  }

  async function sendAll(entries: KeptEntry[], ownId: string | null, manual: boolean): Promise<void> {
    const recovered: Recovered[] = [];
    for (const entry of entries) {
      if (isInTheWay(manual)) break;
      const of = entry.meta.owner ?? owner();
      const reply = await resend(entry, entry.id === ownId);
      if (reply?.ok && forWindow.has(entry.id)) {
        const text = entry.meta.opts.private === true ? reply.result.final_text.trim() : null;
        if (text !== '') recovered.push({ owner: of, text });
      }
      // A proxy's page or a service in trouble: the next one would meet the same.
      if (reply && !reply.ok && reply.kept && reply.status > 0) break;
    }
    if (recovered.length > 0) ports.tellRecovered(recovered);
  }

  return async function resendKept(why: string, manual = false): Promise<void> {
    if (resendingKept || isInTheWay(manual)) return;
    const ownId = kept.keptForRetry();
    const entries = queue(ownId, manual);
    if (entries.length > 0) {
      resendingKept = true;
      logger.info(`sending kept recordings (${why}): ${entries.length}`);
      await sendAll(entries, ownId, manual).finally(() => {
        resendingKept = false;
      });
    }
    if (!manual && !isInTheWay(manual)) offerOlder();
  };
}
