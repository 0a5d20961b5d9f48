import type { Logger } from '../core/logger';
import { steadyNow } from '../core/steady-clock';
import type { AccountState } from '../shared/account';
import { HUD_CHIP_MS, HUD_DONE_MS, HUD_FAILURE_MS, type PillState } from '../shared/pill';
import type { Settings } from '../shared/settings';
import type { ShellWindow } from '../shell/contract';
import type { PillStates } from './state-message';
import type { PillWindow } from './window';

/** The page needs that long to clear itself. A window cut to one pixel or hidden keeps its last picture. */
const HUD_PARK_MS = 90;
const HIDDEN_FOR_MS = 3_600_000;
const PROCESSING_WATCHDOG_MS = 150_000;
const ANSWER_GRACE_MS = 20_000;

/** These may stand for hours. */
const LASTING: readonly PillState[] = ['idle', 'calls'];

export interface PillVisibilityPorts {
  logger: Pick<Logger, 'warn'>;
  t(key: string): string;
  settings(): Pick<Settings, 'showOverlay' | 'pillAlways'>;
  account: { state(): AccountState };
  mainWindow: {
    window(): Pick<ShellWindow, 'isVisible' | 'isMinimised' | 'isFocused'> | null;
    isComing(): boolean;
  };
  window: PillWindow;
  states: Pick<PillStates, 'sendHud' | 'hudLastState' | 'messagesSent' | 'renew'>;
  dictation: {
    /** When the request for the awaited text gives up by itself; 0 when none is under way. */
    answerDueAt(): number;
    /** Null: nothing waits for Retry. */
    keptForRetry(): unknown;
    /** The person is no longer told to wait. The text still comes when it comes. */
    stopWaiting(): void;
  };
}

export type PillVisibility = ReturnType<typeof createPillVisibility>;

/** When the pill is on the screen, and how long it says what it says. */
export function createPillVisibility(ports: PillVisibilityPorts) {
  const { window, states, settings } = ports;
  const { sendHud, hudLastState } = states;
  /** Put away, or on the way there. Only where the page is cleared first. */
  let isAway = false;
  let parking: NodeJS.Timeout | undefined;
  let pillHiddenUntil = 0;
  let pillHideTimer: NodeJS.Timeout | undefined;
  let hudDoneTimer: NodeJS.Timeout | undefined;
  let isHandOnPill = false;
  let isCardOpen = false;
  let processingWatchdog: NodeJS.Timeout | undefined;

  const hudRestsOnScreen = () =>
    settings().showOverlay &&
    settings().pillAlways !== false &&
    ports.account.state() === 'main' &&
    Date.now() >= pillHiddenUntil;

  /** The main window shows its own controls where the resting pill would lie. */
  function hudCoveredByWindow(): boolean {
    if (hudLastState() !== 'idle') return false;
    const main = ports.mainWindow.window();
    return ports.mainWindow.isComing() || (main?.isVisible() === true && !main.isMinimised() && main.isFocused());
  }

  const hudVisible = () => window.window()?.isVisible() === true && !isAway;

  function hudHide(): void {
    const made = window.window();
    if (!made?.isVisible() || isAway) return;
    if (window.regime === 'fitting') {
      made.hide();
      return;
    }
    isAway = true;
    window.push('hud-state', { state: hudLastState(), parked: true });
    parking = setTimeout(() => {
      if (window.regime === 'shaped') {
        window.cutAway();
      } else {
        isAway = false;
        made.hide();
      }
    }, HUD_PARK_MS);
  }

  function hudShow(): void {
    const made = window.window();
    if (!made || hudVisible()) return;
    window.push('hud-state', { unparked: true });
    if (isAway) {
      isAway = false;
      clearTimeout(parking);
      if (window.regime === 'shaped') window.openAgain();
    } else {
      window.positionHud();
      made.showInactive();
    }
  }

  /**
   * A card and a call's subtitles are there for the person to read, whatever is set for dictations. And nowhere else can a
   * recording be sent that waits for their word.
   */
  function isWanted(state: PillState): boolean {
    const asks = state === 'error' && ports.dictation.keptForRetry() !== null;
    return asks || state === 'agent' || state === 'calls' || settings().showOverlay;
  }

  function applyHudVisibility(): void {
    const state = hudLastState();
    if (!isWanted(state) || (state === 'idle' && !hudRestsOnScreen()) || hudCoveredByWindow()) {
      hudHide();
      return;
    }
    // The shortcut or the language may be another one by now, and a hidden page may still be clear.
    if (state === 'idle' && !hudVisible()) states.renew();
    hudShow();
  }

  /** The page may miss that the pointer leaves, and the pointer's place may be an old one. */
  const isUnderHand = () => isHandOnPill && window.isUnderPointer();

  const clearHudDoneTimer = () => clearTimeout(hudDoneTimer);

  function armHudDoneTimer(ms: number): void {
    clearHudDoneTimer();
    hudDoneTimer = setTimeout(() => {
      if (isUnderHand() && !isCardOpen) armHudDoneTimer(ms);
      else sendHud('idle');
    }, ms);
  }

  const clearProcessingWatchdog = () => clearTimeout(processingWatchdog);

  /** The pill never says "Writing…" for ever, whatever way an answer fails to come. */
  function armProcessingWatchdog(): void {
    clearProcessingWatchdog();
    const since = steadyNow();
    const lookAgainIn = (ms: number) => {
      processingWatchdog = setTimeout(() => {
        // A long recording may take longer.
        const left = ports.dictation.answerDueAt() + ANSWER_GRACE_MS - steadyNow();
        if (left > 0) lookAgainIn(left);
        else giveUp(since);
      }, ms);
    };
    lookAgainIn(PROCESSING_WATCHDOG_MS);
  }

  function giveUp(since: number): void {
    const waited = Math.round((steadyNow() - since) / 1000);
    ports.logger.warn(`no answer for the dictation after ${waited}s; clearing the pill`);
    ports.dictation.stopWaiting();
    sendHud('error', { error: ports.t('hudFailed') });
    const sent = states.messagesSent();
    setTimeout(() => {
      if (states.messagesSent() === sent) sendHud('idle');
    }, HUD_FAILURE_MS);
  }

  return {
    applyHudVisibility,
    /** For colours and keys. Another state brings them along, and so does coming back to the screen. */
    renewAtRest(): void {
      if (LASTING.includes(hudLastState()) && hudVisible()) states.renew();
    },
    isUnderHand,
    clearHudDoneTimer,
    /** Takes a "done" pill to rest, but not from under the pointer. */
    armHudDoneTimer,

    /** `card`: a card is open, which counts its time by itself. */
    hover({ over, card, chip }: Record<'over' | 'card' | 'chip', boolean>): void {
      isHandOnPill = over;
      isCardOpen = card;
      if (card && hudVisible()) clearHudDoneTimer();
      else if (!over && hudLastState() === 'done') armHudDoneTimer(chip ? HUD_CHIP_MS : HUD_DONE_MS);
    },

    /** Each state but "done" ends the wait that the one before had begun. */
    stateComes(state: PillState): void {
      if (state === 'processing') armProcessingWatchdog();
      else clearProcessingWatchdog();
      if (state !== 'done') clearHudDoneTimer();
    },

    /** A state that is not wanted leaves a visible pill alone until the next decision. */
    stateSent(state: PillState): void {
      if ((state === 'idle' && !hudRestsOnScreen()) || hudCoveredByWindow()) hudHide();
      else if (isWanted(state) && !hudVisible()) hudShow();
      // A page that is not shown draws nothing, and counts no card's time by that.
      if (state === 'done' && !hudVisible()) armHudDoneTimer(HUD_CHIP_MS);
    },

    hideForAnHour(): void {
      pillHiddenUntil = Date.now() + HIDDEN_FOR_MS;
      clearTimeout(pillHideTimer);
      pillHideTimer = setTimeout(() => {
        pillHiddenUntil = 0;
        applyHudVisibility();
      }, HIDDEN_FOR_MS + 500);
    },
  };
}
