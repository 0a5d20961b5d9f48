/*
 * Checks the reply records for account data with the real `createAuthedCall` in between, so a
 * thrown error is followed up to what a window receives. `callsWith` replaces the request, the
 * session and the logger, and writes requests, sign-outs and log lines into one list. Comparing
 * that list proves their order too, and that nothing else happened.
 */
import { describe, expect, it } from 'vitest';
import { ApiError } from './answers';
import { createAuthedCall } from './replies';
import { createWordsCalls, normalizeTerms, WORDS_NO_ADDED, WORDS_NO_PROFESSIONS, wordsRefusal } from './words-calls';

/**
 * Null for `token` means signed out; the default steps in only when it is left out.
 */
function callsWith({ token = 'token-1', answer }: { token?: string | null; answer: unknown }) {
  const happened: string[] = [];
  const request = async () => {
    happened.push('asked');
    // An `Error` is thrown as a failed request; any other value, null too, is the service's
    // answer.
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const authedCall = createAuthedCall({
    session: { token: () => token },
    settings: () => ({ apiBaseUrl: 'http://s' }),
    handleUnauthorized: (sent) => happened.push(`signed out ${sent}`),
  });
  const calls = createWordsCalls({
    logger: { warn: (line) => happened.push(String(line)) },
    authedCall,
    apiClient: { models: request, setModel: request, roles: request, personas: request },
  });
  return { calls, request, happened };
}

describe('a call for the account', () => {
  // The fallback `roles` appears in failures only: the empty answer gives a bare `{}` as body.
  // Signed out, no request is made. A 401 drops the service's message and signs out with the token
  // that was sent.
  it.each([
    ['signed out', null, {}, { ok: false, status: 401, roles: [] }, []],
    ['an empty answer', 't', null, { ok: true, body: {} }, ['asked']],
    ['a 401', 't', new ApiError(401, 'no'), { ok: false, status: 401, roles: [] }, ['asked', 'signed out t']],
    [
      'a refusal',
      't',
      new ApiError(422, 'too many'),
      { ok: false, status: 422, message: 'too many', roles: [] },
      ['asked'],
    ],
    ['silence', 't', new Error('x'), { ok: false, status: 0, message: 'Cannot reach Murvo.', roles: [] }, ['asked']],
  ])('%s', async (_, token, answer, reply, expected) => {
    const { calls, happened } = callsWith({ token, answer });
    expect(await calls.handleGetRoles()).toEqual(reply);
    expect(happened).toEqual(expected);
  });
});

it('gives the words screen its empty data twice, and logs the failure', async () => {
  const { calls, request, happened } = callsWith({ answer: new ApiError(422, 'too many') });
  const first = await calls.wordsCall('professions-put', request, WORDS_NO_PROFESSIONS);
  const empty = { selected: '', selected_ids: [], max_selected: 4, options: [] };
  // The same fields stand at the top and under `body`, for a screen that does not look at `ok`.
  expect(first).toEqual({ ok: false, status: 422, message: 'too many', ...empty, body: empty });
  expect(happened).toEqual(['asked', 'words: professions-put failed: too many']);
});

// The status 401 keeps `logWordsFailure` silent, so one event does not fill two lines.
it('logs no words line about a 401, which the sign-out tells', async () => {
  const { calls, request, happened } = callsWith({ answer: new ApiError(401, 'no') });
  await calls.wordsCall('role-create', request, { roles: [] });
  expect(happened).toEqual(['asked', 'signed out token-1']);
});

it('refuses in the same form without a request', () => {
  const body = { terms: [], added: false };
  expect(wordsRefusal(0, 'empty term', WORDS_NO_ADDED)).toEqual({
    ok: false,
    status: 0,
    message: 'empty term',
    ...body,
    body,
  });
  // A `terms` that is no list counts as empty and does not throw.
  expect(normalizeTerms({ terms: 'x' })).toEqual([]);
});
