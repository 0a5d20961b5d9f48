import { readFileSync } from 'node:fs';
import path from 'node:path';
import { reasonOf } from '../core/errors';
import { replaceFileSync } from '../core/files';
import type { Logger } from '../core/logger';
import { isRecord } from '../core/records';
import type { Clip } from '../core/store';
import type { ApiClient } from '../service/api-client';
import type { Settings } from '../shared/settings';
import { remoteEntries } from './clipsync';

export interface ClipExchangePorts {
  logger: Pick<Logger, 'warn'>;
  userData: string;
  apiClient: Pick<ApiClient, 'clipboard' | 'clipboardPush' | 'clipboardClear'>;
  session: { token(): string | null; owner(): string | null };
  settings(): Pick<Settings, 'apiBaseUrl' | 'privateByDefault'>;
  /** Into the history here; says whether that changed it. */
  merge(clips: readonly Clip[]): boolean;
}

interface Account {
  base: string;
  token: string;
  owner: string;
}

/** The service takes no longer text, and a clip is never cut. */
const CLIP_REMOTE_TEXT_MAX = 20_000;

/** One clipboard history for all devices of an account. What was forgotten here never comes back from there. */
export function createClipExchange(ports: ClipExchangePorts) {
  const { logger, apiClient, session } = ports;
  const forgotten = createForgotten(path.join(ports.userData, 'clipboard-forgotten.json'), logger);
  /** Answers to requests from before the last forgetting are void. */
  let forgettings = 0;
  let turn: Promise<unknown> = Promise.resolve();

  function account(): Account | null {
    const token = session.token();
    return token ? { base: ports.settings().apiBaseUrl, token, owner: session.owner() ?? '' } : null;
  }

  /** Private mode forbids to give anything away, not to remove it. */
  const syncing = () => (ports.settings().privateByDefault ? null : account());

  /** One change at a time: a clip still on its way must not reach the service after its erasure. */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const mine = turn.then(work);
    turn = mine.catch(() => {});
    return mine;
  }

  function absorb(body: unknown, { owner }: Account, asked: number): boolean {
    if (asked !== forgettings || syncing()?.owner !== owner) return false;
    const since = forgotten.at(owner) ?? Number.NEGATIVE_INFINITY;
    return ports.merge(remoteEntries(body).filter(({ at }) => at > since));
  }

  /** An erasure that the service never heard of. It must not take what has been copied elsewhere since. */
  async function eraseLate({ base, token, owner }: Account): Promise<void> {
    const at = forgotten.at(owner);
    if (at === null) return;
    const clips = remoteEntries(await apiClient.clipboard(base, token));
    const old = clips.filter((clip) => clip.at <= at).length;
    if (old > 0 && old < clips.length) return;
    if (old > 0) await apiClient.clipboardClear(base, token);
    forgotten.done(owner, at);
  }

  return {
    /** Failures are logged; the history here does not depend on them. */
    async uploadClip(text: string): Promise<void> {
      if (!text || text.length > CLIP_REMOTE_TEXT_MAX) return;
      const asked = forgettings;
      try {
        await inTurn(async () => {
          const to = syncing();
          if (!to || asked !== forgettings) return;
          await eraseLate(to);
          absorb(await apiClient.clipboardPush(to.base, to.token, text, 'desktop'), to, asked);
        });
      } catch (failure) {
        logger.warn(`clipboard upload failed: ${reasonOf(failure)}`);
      }
    },

    /** True when the history has changed. */
    async pullClipboard(): Promise<boolean> {
      const from = syncing();
      if (!from) return false;
      const asked = forgettings;
      try {
        const changed = absorb(await apiClient.clipboard(from.base, from.token), from, asked);
        if (forgotten.at(from.owner) !== null) inTurn(() => eraseLate(from)).catch(() => {});
        return changed;
      } catch (failure) {
        logger.warn(`clipboard pull failed: ${reasonOf(failure)}`);
        return false;
      }
    },

    /** Erases the clips up to `newest` for good, if need be later. */
    async forget(newest: number): Promise<void> {
      forgettings += 1;
      const from = account();
      if (!from) return;
      // The service's clock may be ahead of ours.
      const at = Math.max(Date.now(), newest);
      forgotten.add(from.owner, at);
      try {
        await inTurn(() => apiClient.clipboardClear(from.base, from.token));
        forgotten.done(from.owner, at);
      } catch (failure) {
        logger.warn(`clipboard clear failed: ${reasonOf(failure)}`);
      }
    },
  };
}

/** When each account's clips were forgotten, until the service has erased them too. */
function createForgotten(file: string, logger: Pick<Logger, 'warn'>) {
  const times = new Map<string, number>();
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'));
    for (const [owner, at] of Object.entries(isRecord(stored) ? stored : {})) times.set(owner, Number(at) || 0);
  } catch {
    // Nothing is owed.
  }

  function save(): void {
    try {
      replaceFileSync(file, JSON.stringify(Object.fromEntries(times)), 0o600);
    } catch (failure) {
      logger.warn(`failed to write ${path.basename(file)}: ${reasonOf(failure)}`);
    }
  }

  return {
    at: (owner: string) => times.get(owner) ?? null,
    add(owner: string, at: number): void {
      times.set(owner, at);
      save();
    },
    /** Unless there was another one since. */
    done(owner: string, at: number): void {
      if (times.get(owner) !== at) return;
      times.delete(owner);
      save();
    },
  };
}
