import { readFileSync } from 'node:fs';
import path from 'node:path';
import { reasonOf } from '../../core/errors';
import { replaceFile } from '../../core/files';
import type { Logger } from '../../core/logger';
import { isRecord } from '../../core/records';
import type { AccountCall } from '../../service/account-call';
import type { ApiClient } from '../../service/api-client';
import { type LocalWords, NO_WORDS, writeWith } from './write-with';

export interface LocalWordsPorts {
  logger: Pick<Logger, 'info'>;
  userData: string;
  /** Who is signed in; see `ownerOf`. */
  session: { owner(): string | null };
  accountCall: AccountCall;
  apiClient: Pick<ApiClient, 'localWords'>;
}

export type LocalWordsKeeper = ReturnType<typeof createLocalWords>;

const REFRESH_MS = 10 * 60_000;

/** The person's dictionary as far as this computer needs it: to know what to expect, and to write by itself. */
export function createLocalWords({ logger, userData, session, accountCall, apiClient }: LocalWordsPorts) {
  const file = path.join(userData, 'local-words.json');
  let held: LocalWords | undefined;
  let asked: { at: number; owner: string | null } = { at: 0, owner: null };

  /** Nobody's text is written with another person's words. */
  function wordsOf(owner: string | null): LocalWords {
    held ??= readFile(file);
    return held.owner === undefined || held.owner === owner ? held : NO_WORDS;
  }

  async function fetchWords(mine: typeof asked, owner: string): Promise<void> {
    const before = wordsOf(owner);
    const answer = await accountCall(
      (base, token) => apiClient.localWords(base, token, before.banned_key),
      (failure) => {
        throw failure ?? new Error('nobody is signed in');
      },
    );
    // An older answer that comes last would bring back what was changed.
    if (!isRecord(answer) || asked !== mine || session.owner() !== owner) return;
    held = { ...readWords(answer, wordsOf(owner).swaps), owner };
    await replaceFile(file, JSON.stringify(held), 0o600);
  }

  return {
    current: () => wordsOf(session.owner()),

    write: (text: string, owner = session.owner()) => writeWith(wordsOf(owner), text),

    /** Never fails. Nothing happens when they were asked for lately; `force` asks all the same. */
    async refresh(force = false): Promise<void> {
      const owner = session.owner();
      const isRecent = asked.owner === owner && Math.abs(Date.now() - asked.at) < REFRESH_MS;
      if (!owner || (isRecent && !force)) return;
      const mine = { at: Date.now(), owner };
      asked = mine;
      await fetchWords(mine, owner).catch((failure) => logger.info(`local words not refreshed (${reasonOf(failure)})`));
    },
  };
}

const texts = (value: unknown) => (Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []);

/** Without swaps of its own an answer leaves those that are known. */
function readWords(given: Record<string, unknown>, known: LocalWords['swaps'] = []): LocalWords {
  const { terms, banned, banned_key, swaps, owner } = given;
  return {
    terms: texts(terms),
    banned: texts(banned),
    banned_key: typeof banned_key === 'string' ? banned_key : '',
    swaps: Array.isArray(swaps)
      ? swaps.filter(Array.isArray).map(([from, to]) => [String(from ?? ''), String(to ?? '')])
      : known,
    ...(typeof owner === 'string' && { owner }),
  };
}

function readFile(file: string): LocalWords {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return isRecord(stored) ? readWords(stored) : NO_WORDS;
  } catch {
    return NO_WORDS;
  }
}
