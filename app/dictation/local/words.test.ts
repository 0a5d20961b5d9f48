import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createAccountCall } from '../../service/account-call';
import { createLocalWords } from './words';
import { NO_WORDS, writeWith } from './write-with';

it.each([
  [['DevOps', 'dev'], [], 'devops and dev tools', 'DevOps and dev tools'],
  [['DevOps'], [], 'devopsy, devops_ and "DEVOPS"', 'Devopsy, DevOps_ and "DevOps"'],
  [['Ёлка', 'C++', 'A'], [], 'наша ёлка на c++ a b', 'Наша Ёлка на C++ a b'],
  [[], [['awesome', '']], 'that is awesome .', 'That is.'],
  [
    ['Fine'],
    [
      ['awesome', 'fine'],
      ['pay', '$&5'],
    ],
    'awesome ,  they pay',
    'Fine, they $&5',
  ],
  [[], [], ' so it is ', 'So it is'],
] as const)('with the words %j and the swaps %j, "%s" is written "%s"', (terms, swaps, heard, written) => {
  expect(writeWith({ ...NO_WORDS, terms, swaps }, heard)).toBe(written);
});

beforeEach(() => vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => vi.useRealTimers());

function keeper(userData = mkdtempSync(path.join(tmpdir(), 'murvo-words-'))) {
  const session = { owner: 'ada' as string | null };
  const localWords = vi.fn<(base: string, token: string, key: string) => Promise<unknown>>();
  const logger = { info: vi.fn() };
  const accountCall = createAccountCall({
    session: { token: () => session.owner },
    settings: () => ({ apiBaseUrl: 'http://service' }),
    handleUnauthorized() {},
  });
  const words = createLocalWords({
    logger,
    userData,
    session: { owner: () => session.owner },
    accountCall,
    apiClient: { localWords },
  });
  return { words, session, localWords, logger, userData };
}

const answer = { terms: ['Murvo'], banned: ['synergy'], banned_key: 'v1', swaps: [['synergy', 'work']] };

it('fetches the words every ten minutes, and keeps swaps that have not changed', async () => {
  const { words, localWords, userData, logger } = keeper();
  localWords.mockResolvedValueOnce(answer).mockResolvedValueOnce({ ...answer, terms: ['Ada'], swaps: null });
  await words.refresh();
  await words.refresh();
  expect(localWords.mock.calls).toEqual([['http://service', 'ada', '']]);
  vi.setSystemTime(Date.now() + 600_000);
  await words.refresh();
  expect(localWords).toHaveBeenLastCalledWith('http://service', 'ada', 'v1');
  expect(words.write('synergy, ada')).toBe('Work, Ada');

  // The next run starts with them, and a service that is away takes none.
  localWords.mockRejectedValueOnce(new Error('network error'));
  await words.refresh(true);
  expect(logger.info.mock.calls).toEqual([['local words not refreshed (network error)']]);
  expect(keeper(userData).words.write('synergy, ada')).toBe('Work, Ada');
});

it("writes nobody's text with another person's words", async () => {
  const { words, session, localWords } = keeper();
  localWords.mockResolvedValueOnce(answer);
  await words.refresh();
  session.owner = 'bob';
  expect(words.current()).toEqual(NO_WORDS);
  localWords.mockResolvedValueOnce({ terms: ['Bob'] });
  await words.refresh();
  expect(localWords).toHaveBeenLastCalledWith('http://service', 'bob', '');
  expect(words.write('murvo and bob')).toBe('Murvo and Bob');

  // Signed out before the answer came.
  localWords.mockImplementationOnce(async () => {
    session.owner = 'ada';
    return answer;
  });
  await words.refresh(true);
  expect(words.current()).toEqual(NO_WORDS);
});

it('begins anew with a broken file', () => {
  const { userData } = keeper();
  writeFileSync(path.join(userData, 'local-words.json'), '{"terms": ["half');
  expect(keeper(userData).words.write('all there')).toBe('All there');
});
