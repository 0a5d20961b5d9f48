import type { Logger } from '../core/logger';
import type { PasteOutcome } from '../insertion/auto-paste';
import type { PillExtras, PillState } from '../shared/pill';
import type { Take, Takes } from './take';
import { until } from './until';

/** What the pill's menu and cards work on. */
export interface LastDictation {
  text: string;
  /** Every rewrite starts from it. */
  raw: string;
  historyId: string | null;
  /** The spoken language asked for, and the one that was heard. */
  source: string;
  spoken?: string;
  output: string | null;
  ear?: 'cloud' | 'local';
  earMs?: number;
  writerMs?: number;
}

export interface HistoryFacts {
  ear: 'cloud' | 'local';
  ms: number;
  earMs?: number;
  writerMs?: number;
}

export interface Written {
  ok: true;
  dictation: LastDictation;
  /** None: the text stays in the window. */
  paste: PasteOutcome | null;
  /** The bare transcript, without cleanup or translation. */
  degraded?: boolean;
}

export interface Failed {
  ok: false;
  error?: string;
  /** The recording on disk that the pill's Retry sends. */
  keptId?: string;
}

export interface OutcomePorts {
  logger: Pick<Logger, 'info'>;
  t(key: string): string;
  takes: Takes;
  pill: {
    sendHud<State extends PillState>(state: State, extra?: PillExtras[State]): void;
    hudLastState(): PillState;
    clearHudDoneTimer(): void;
    /** Sends a "done" pill to rest, unless a hand is on it. */
    armHudDoneTimer(ms: number): void;
  };
  setLastDictation(dictation: LastDictation): void;
  /** When the last paste chord was sent. */
  pastedAt(): number;
  iconFor(cls: string): string | null;
  rememberHistoryFacts(historyId: string, facts: HistoryFacts): void;
  keptForRetry(): string | null;
  /** Who is signed in; see `ownerOf`. */
  owner(): string | null;
}

export type Outcome = ReturnType<typeof createOutcome>;

const FAILURE_MS = 2600;
const KEPT_MS = 60_000;
const HUD_NOTICE_MS = 5200;
const HUD_CHIP_MS = 3800;

/** At rest the pill shows what else there is to see. */
const AT_REST: readonly PillState[] = ['idle', 'agent', 'calls'];

/** What it shows of a reply. */
const REPLYING: readonly PillState[] = ['recording', 'processing', 'notice'];

/** How a dictation ends for the pill, the journal and the log. */
export function createOutcome(ports: OutcomePorts) {
  const { logger, t, takes, pill } = ports;
  let line: NodeJS.Timeout | undefined;
  let heldBack: Failed | null = null;
  let lastWritten = 0;

  function rest(): void {
    if (takes.replying()) {
      if (pill.hudLastState() !== 'notice') pill.sendHud('processing', { busy: t('hudReplyBusy') });
      return;
    }
    const take = takes.waitedFor();
    if (take) pill.sendHud('processing', take.busy ? { busy: take.busy } : {});
    else pill.sendHud('idle');
  }

  /** Says something for a while. */
  function say<State extends 'error' | 'notice'>(state: State, extra: PillExtras[State], ms: number): void {
    clearTimeout(line);
    pill.sendHud(state, extra);
    line = setTimeout(() => {
      if (pill.hudLastState() === state) rest();
    }, ms);
  }

  function showFailure(failure: Failed): void {
    heldBack = null;
    const kept = failure.keptId !== undefined;
    say('error', { error: failure.error || t('hudFailed'), kept }, kept ? KEPT_MS : FAILURE_MS);
    if (kept) void offerAgain(failure);
  }

  /** The next dictation takes the pill, and Retry with it. */
  async function offerAgain(failure: Failed): Promise<void> {
    const mine = line;
    const newest = takes.newest();
    const isShown = () => line === mine && pill.hudLastState() === 'error';
    await until(() => !isShown() || ports.keptForRetry() === null);
    // Somebody else is signed in, or nobody.
    if (isShown()) return rest();
    if (takes.newest() > newest && !heldBack) void showLater(failure);
  }

  /** While somebody speaks, the pill says that they are heard. */
  async function showLater(failure: Failed): Promise<void> {
    heldBack = failure;
    await until(() => !takes.isBusy() && AT_REST.includes(pill.hudLastState()));
    if (heldBack !== failure) return;
    heldBack = null;
    // It may have got through meanwhile.
    if (!failure.keptId || failure.keptId === ports.keptForRetry()) showFailure(failure);
  }

  function showText({ dictation: { text, historyId }, paste, degraded }: Written, ms: number) {
    pill.clearHudDoneTimer();
    if (degraded) return say('notice', { notice: t('dictationDegraded') }, HUD_NOTICE_MS);
    if (!paste?.tried || !text) return rest();
    const app = paste.ok ? paste.app : null;
    const appIcon = (app?.cls && ports.iconFor(app.cls)) || '';
    const copied = paste.method === 'clipboard';
    pill.sendHud('done', {
      text,
      historyId,
      ms,
      app: app?.name ?? '',
      appIcon,
      pasted: paste.ok,
      copied,
      missing: paste.missing,
    });
    if (paste.ok && !copied) pill.armHudDoneTimer(HUD_CHIP_MS);
  }

  function remember(take: Take, dictation: LastDictation, ms: number): void {
    if (take.owner !== ports.owner()) return;
    const { historyId, ear = 'cloud', earMs, writerMs = 0 } = dictation;
    if (historyId && ms > 0) {
      ports.rememberHistoryFacts(historyId, { ear, ms, ...(earMs !== undefined && { earMs, writerMs }) });
    }
    if (take.number < lastWritten) return;
    lastWritten = take.number;
    ports.setLastDictation(dictation);
  }

  /** Gives the time from the key-up to the text in its place; 0 without one. */
  function dictationFinished(take: Take, ending: Written | Failed): number {
    const paste = ending.ok ? ending.paste : null;
    // One that was left on the clipboard is in no place yet.
    const pastedAt = paste?.ok && paste.method !== 'clipboard' ? ports.pastedAt() : 0;
    const inPlaceAt = pastedAt >= take.endedAt ? pastedAt : null;
    const result = ending.ok ? 'ok' : `failed${ending.error ? `: ${ending.error}` : ''}`;
    const inPlace = inPlaceAt ? `; the text was in place after ${inPlaceAt - take.endedAt}ms` : '';
    logger.info(`dictation finished in ${Date.now() - take.endedAt}ms (${result})${inPlace}`);

    take.phase = 'over';
    const isShown = takes.ownsPill(take);
    if (!ending.ok) {
      if (isShown) showFailure(ending);
      else void showLater(ending);
      return 0;
    }
    const ms = (inPlaceAt ?? Date.now()) - take.endedAt;
    remember(take, ending.dictation, ms);
    if (isShown) showText(ending, ms);
    else logger.info('stale dictation response: leaving the pill alone');
    return ms;
  }

  return {
    rest,
    say,
    dictationFinished,

    /** Of an earlier run: shown when nobody dictates. */
    offerRetry(keptId: string): void {
      void showLater({ ok: false, error: t('hudEarlierRecording'), keptId });
    },

    /** Nothing was said, or it was thrown away: an older take may be waited for again. */
    nothingComes(take: Take): void {
      takes.comesToNothing(take);
      if (!takes.open()) rest();
    },

    /** The pill may show something else by now. */
    replyOver(take: Take): void {
      const isShown = takes.ownsPill(take) && REPLYING.includes(pill.hudLastState());
      takes.comesToNothing(take);
      if (isShown) rest();
    },

    /** The person waits longer than usual, and is told why. */
    busy(take: Take, reason: string): void {
      take.busy = reason;
      if (takes.ownsPill(take)) pill.sendHud('processing', { busy: reason });
    },
  };
}
