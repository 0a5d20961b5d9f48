/*
 * While a call goes on, a timer reads its log, picks the lines that came after the last answered
 * look, and asks the service which moments matter. Each moment that comes back is remembered,
 * marked in the log, and sent to the window if the call is on show. Looks never overlap: `looking`
 * holds the one that is out, and ticks pass while it is set. Ending the call stops the timer and
 * takes one last look at whatever is left.
 */
import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import { isRecord } from '../../core/records';
import type { CallLook } from '../session/parts';
import type { CallRun } from '../session/run';
import { linesToSend, momentsIn } from './answers';
import type { AssistantPorts } from './assistant';

const LOOK_EVERY_MS = 45_000;
const LOOK_TIMEOUT_MS = 30_000;
const LEAST_LINES = 3;
const CONTEXT_LINES = 4;
const KNOWN_SENT = 30;

/** Has the service find what matters in one call while it goes on. */
export function createLook(ports: AssistantPorts, run: () => CallRun): CallLook {
  const { logger, callsLog, ask, language, cloudWanted } = ports;
  // Below zero, so that a line at second 0 still counts as fresh.
  let lookedAt = -1;
  const known: string[] = [];
  let looking: Promise<void> | null = null;

  function star({ at, text }: { at: number; text: string }): void {
    const line = callsLog().aiMark(run().id, at, text);
    if (line && run().isShown()) ports.send('calls-mark', { id: line.id, ai: line.ai ?? text, mark: line.mark ?? [] });
  }

  async function look(least: number): Promise<void> {
    const lines = linesToSend(callsLog().read(run().id)?.lines ?? []);
    const fresh = lines.filter(({ at }) => at > lookedAt);
    // The person may have taken the call back to their own computer.
    if (fresh.length < least || !cloudWanted() || !run().isTheirs()) return;
    const before = lines.filter(({ at }) => at <= lookedAt).slice(-CONTEXT_LINES);
    try {
      const asked = { lines: [...before, ...fresh], known: known.slice(-KNOWN_SENT), lang: language() };
      const answer = await ask('highlights', asked, LOOK_TIMEOUT_MS);
      // Moved only once an answer is in: after a failure the same lines are still fresh and go out
      // again with the next look.
      lookedAt = Math.max(lookedAt, ...fresh.map(({ at }) => at));
      for (const { text, at } of momentsIn(isRecord(answer) && answer.points)) {
        if (!text || at === null) continue;
        known.push(text);
        star({ at, text });
      }
    } catch (failure) {
      logger.info(`calls: no look at the important moments (${reasonOf(failure)})`);
    }
  }

  function begin(least: number): void {
    looking = look(least).finally(() => {
      looking = null;
    });
    quietly(() => looking);
  }

  const isWanted = cloudWanted() && process.env.MURVO_CALLS_LOOK !== '0';
  // Unset, unreadable or 0 all fall back to the usual 45 seconds.
  const every = Number(process.env.MURVO_CALLS_LOOK_MS) || LOOK_EVERY_MS;
  const timer = isWanted ? setInterval(() => looking ?? begin(LEAST_LINES), every).unref() : null;

  return {
    // A single new line is enough here, where a tick wants three.
    end() {
      if (!timer) return;
      clearInterval(timer);
      // One that is still out does not know the last lines.
      if (looking) quietly(() => looking?.then(() => begin(1)));
      else begin(1);
    },
  };
}
