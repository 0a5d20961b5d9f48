import type { Refusal } from '../../shared/channels/define';
import { createAnnouncer } from '../kit/announcer';
import { createTurns } from './turns';

export type Answer<Value> = { ok: true; value: Value } | Refusal;

export interface Edit<Value> {
  /** Shows the edit before the service has it. The same value back: there is nothing to send. */
  apply?(value: Value): Value;
  /** Gets what the service has, with this edit and none that comes after it. */
  send(next: Value): Promise<Answer<Value>>;
  /** The request replaces all there is, so it only goes out over what was read a moment ago. */
  overwrites?: boolean;
  /** Until then the edit may still grow. */
  due?: Promise<unknown>;
}

/** Long enough for a visit's edits, too short for somebody to have changed things on another device. */
const FRESH_MS = 60_000;

/**
 * Something that the service answers whole after every change, like the dictionary. Its requests go out one after another, so no
 * answer is older than another; edits made meanwhile lie over each of them, and a refused one is taken back alone.
 */
export function createWhole<Value>(name: string, first: Value, read: () => Promise<Answer<Value>>) {
  const changed = createAnnouncer(name);
  const answered = createAnnouncer<[value: Value]>(`${name}, answered`);
  const inTurn = createTurns();
  let kept = first;
  let shown = first;
  let edits: readonly Edit<Value>[] = [];
  let isKnown = false;
  let isRead = false;
  let isOutdated = false;
  let readAt = 0;
  let failure: Refusal | null = null;
  /** Counts edits and failed reads, to tell which came first. */
  let moment = 0;
  let failedAt = 0;
  let loading: Promise<boolean> | null = null;
  let told = '';

  const hasFailed = () => failure !== null && failure.status !== 401;
  const isLoading = () => loading !== null && !isKnown;

  /** Equal data are no news: nobody draws for them. */
  function tell() {
    shown = edits.reduce((value, edit) => edit.apply?.(value) ?? value, kept);
    const now = JSON.stringify([shown, isKnown, isOutdated, hasFailed(), isLoading()]);
    if (now === told) return;
    told = now;
    changed.tell();
  }

  function take(value: Value) {
    kept = value;
    isKnown = true;
    isRead = true;
    readAt = Date.now();
    answered.tell(value);
  }

  async function readNow(): Promise<Answer<Value>> {
    const answer = await read();
    failure = answer.ok ? null : answer;
    isOutdated = hasFailed() || (isOutdated && !answer.ok);
    if (answer.ok) take(answer.value);
    else [readAt, failedAt] = [0, ++moment];
    tell();
    return answer;
  }

  async function settle(edit: Edit<Value>, madeAt: number): Promise<Answer<Value>> {
    // The page's own clock stands still while the computer sleeps, and this one can be set back.
    const isFresh = Math.abs(Date.now() - readAt) <= FRESH_MS;
    if (edit.overwrites && !isFresh) {
      // One failed read speaks for all that waited for it.
      const answer = failure && failedAt > madeAt ? failure : await readNow();
      if (!answer.ok) return answer;
    }
    const next = edit.apply ? edit.apply(kept) : kept;
    return edit.apply && next === kept ? { ok: true, value: kept } : edit.send(next);
  }

  return {
    value: () => shown,
    /** Without the edits that are on their way. */
    kept: () => kept,
    /** False: what is shown is only a beginning. */
    isKnown: () => isKnown,
    /** The service itself has told it in this run. */
    isRead: () => isRead,
    /** From a failed read until one succeeds: another device may have changed it, and nobody here would know. */
    isOutdated: () => isOutdated,
    /** The first read is out; later ones replace what is there without a word. */
    isLoading,
    hasFailed,
    /** When there is something else to draw. */
    onChange: changed.hear,
    /** With each answer of the service, before anybody draws. */
    onAnswer: answered.hear,
    tell,
    /** What the store keeps beside the value is to be drawn. */
    announce: changed.tell,
    /** From an earlier run, until the service answers. */
    restore(value: Value) {
      if (isKnown) return;
      kept = value;
      isKnown = true;
      tell();
    },
    /** Gives whether it could be read. One read at a time. */
    load(): Promise<boolean> {
      failure = null;
      loading ??= inTurn(name, readNow).then(({ ok }) => {
        loading = null;
        tell();
        return ok;
      });
      tell();
      return loading;
    },
    async change(edit: Edit<Value>): Promise<Answer<Value>> {
      const madeAt = ++moment;
      edits = [...edits, edit];
      tell();
      if (edit.due) await edit.due;
      return inTurn(name, async () => {
        const answer = await settle(edit, madeAt);
        edits = edits.filter((other) => other !== edit);
        if (!answer.ok) readAt = 0;
        else if (answer.value !== kept) take(answer.value);
        tell();
        return answer;
      });
    },
  };
}
