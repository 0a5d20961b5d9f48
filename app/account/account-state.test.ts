import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiError } from '../service/answers';
import type { StateSnapshot } from '../shared/account';
import type { EnvironmentReport } from '../shared/environment';
import { DEFAULT_SETTINGS, type Settings } from '../shared/settings';
import { createAccountState } from './account-state';
import { createSession } from './session';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const REAL = { email: 'a@b.c', name: 'Ann', anonymous: false };
const SILENT = { email: 'device-1@x', anonymous: true };

function start({ token = 'token-1' }: { token?: string | null } = {}) {
  const world = {
    healthy: true,
    /** What the next account reads give; the last one stays. */
    account: [REAL] as unknown[],
    recording: false,
    settings: { ...DEFAULT_SETTINGS } as Settings,
  };
  const happened: string[] = [];
  const sent: StateSnapshot[] = [];
  const lines: string[] = [];
  const log = (line: unknown) => lines.push(String(line));
  const logger = { info: log, warn: log, error: log };
  const session = createSession({
    logger,
    store: {
      encryptionAvailable: () => true,
      loadSessions: () => (token ? [{ token, email: 'a@b.c', service: null }] : []),
      saveSessions: () => true,
      clearSessions: () => happened.push('clearSessions'),
    },
    service: () => world.settings.apiBaseUrl,
  });
  session.restore();
  const healthz = vi.fn(async () => world.healthy);
  const account = vi.fn(async () => {
    const answer = world.account.length > 1 ? world.account.shift() : world.account[0];
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const state = createAccountState({
    logger,
    background: (_, work) => void work(),
    apiClient: { account, healthz },
    session,
    settings: () => world.settings,
    environmentReport: () => ({ session: 'x11' }) as EnvironmentReport,
    grant: { required: false, status: () => true },
    send: (push, payload) => {
      if (push === 'state') sent.push(payload as StateSnapshot);
      else happened.push(`error: ${(payload as { message: string }).message}`);
    },
    recording: {
      active: () => world.recording,
      end() {
        world.recording = false;
        happened.push('end');
      },
    },
    stateSet: (next) => happened.push(next),
    signedOut: () => happened.push('signedOut'),
    wakeReachableWaiters: () => happened.push('wake'),
    resendKept: (reason) => happened.push(reason),
    reportLocal: () => happened.push('reportLocal'),
    warmLocal: () => happened.push('warm'),
  });
  return { world, state, session, sent, happened, lines, healthz, account };
}

async function signedIn() {
  const run = start();
  await run.state.checkAfterPageLoad();
  await vi.advanceTimersByTimeAsync(0);
  return run;
}

describe('after the page has loaded', () => {
  it.each([
    ['a real account', 'token-1', REAL, 'main', true],
    ['a silent device account', 'token-1', SILENT, 'auth', false],
    ['an empty answer', 'token-1', null, 'auth', true],
    ['nobody signed in', null, REAL, 'auth', false],
  ])('%s', async (_, token, answer, expected, canAct) => {
    const { state, world, session } = start({ token });
    world.account = [answer];
    await state.checkAfterPageLoad();
    expect(state.state()).toBe(expected);
    expect(state.accountCanAct()).toBe(canAct);
    expect(session.token()).toBe(token);
  });

  it('has asked already when the check began at the start, and tells the page what it missed', async () => {
    const { state, account } = start();
    await state.checkAtStart();
    await state.checkAfterPageLoad();
    expect([state.state(), account.mock.calls.length]).toEqual(['main', 1]);

    const failing = start();
    failing.world.account = [new ApiError(500, 'no database', null)];
    await failing.state.checkAtStart();
    failing.happened.length = 0;
    await failing.state.checkAfterPageLoad();
    expect(failing.happened).toContain('error: Could not load account: no database');
  });

  it('tries three times, then asks ever more seldom until the service answers', async () => {
    const { state, world, healthz } = start();
    world.healthy = false;
    const loaded = state.checkAfterPageLoad();
    await vi.advanceTimersByTimeAsync(1400);
    await loaded;
    expect(state.state()).toBe('unreachable');
    const asked: number[] = [];
    healthz.mockImplementation(async () => {
      asked.push(Date.now());
      return world.healthy;
    });
    await vi.advanceTimersByTimeAsync(205_000);
    expect(asked.map((at, n) => (at - (asked[n - 1] ?? at)) / 1000).slice(1)).toEqual([5, 5, 10, 20, 40, 60, 60]);
    world.healthy = true;
    await vi.advanceTimersByTimeAsync(60_000);
    expect(state.state()).toBe('main');
    state.stopHealthPolling();
  });
});

describe('while signed in', () => {
  it('bears two missed checks without a word to the window', async () => {
    const { state, world, sent } = await signedIn();
    const before = sent.length;
    world.healthy = false;
    await vi.advanceTimersByTimeAsync(10_000);
    world.healthy = true;
    await vi.advanceTimersByTimeAsync(5000);
    expect(sent).toHaveLength(before);
    expect(state.reachable()).toBe(true);
  });

  it('gives up after the third, and tells the growing wait', async () => {
    const { world, sent } = await signedIn();
    world.healthy = false;
    await vi.advanceTimersByTimeAsync(20_000);
    expect(sent.slice(-2)).toMatchObject([
      { state: 'unreachable', reachable: false, retryInMs: 5000 },
      { state: 'unreachable', reachable: false, retryInMs: 10_000 },
    ]);
  });

  it('never ends a recording for it', async () => {
    const { state, world, happened } = await signedIn();
    world.recording = true;
    world.healthy = false;
    await vi.advanceTimersByTimeAsync(30_000);
    expect(state.state()).toBe('main');
    world.recording = false;
    await vi.advanceTimersByTimeAsync(60_000);
    expect(state.state()).toBe('unreachable');
    expect(happened).not.toContain('end');
  });

  it('nor when the page that records it has only just loaded', async () => {
    const { state, world, happened } = await signedIn();
    world.recording = true;
    world.healthy = false;
    void state.checkAfterPageLoad();
    await vi.advanceTimersByTimeAsync(20_000);
    expect([state.state(), happened.includes('end')]).toEqual(['main', false]);
  });

  it('takes up what waited when the service is back, and then at every check', async () => {
    const { world, happened } = await signedIn();
    world.healthy = false;
    await vi.advanceTimersByTimeAsync(15_000);
    happened.length = 0;
    world.healthy = true;
    await vi.advanceTimersByTimeAsync(5000);
    expect(happened).toEqual(['main', 'wake', 'the backend is back', 'reportLocal']);
    happened.length = 0;
    await vi.advanceTimersByTimeAsync(5000);
    expect(happened).toEqual(['the health poll', 'reportLocal']);
  });

  it('asks a new address at once, and does not believe a late answer of the old one', async () => {
    const { state, world, healthz } = await signedIn();
    let answerOld: (ok: boolean) => void = () => {};
    healthz.mockImplementationOnce(() => new Promise((resolve) => (answerOld = resolve)));
    const polled = state.pollHealth();
    world.settings.apiBaseUrl = 'http://new';
    world.healthy = false;
    state.recheckService();
    answerOld(true);
    await polled;
    expect(state.reachable()).toBe(false);
    expect(healthz).toHaveBeenLastCalledWith('http://new');
  });

  it('leaves an open recording its words when the address changes', async () => {
    const { state, world, happened } = await signedIn();
    happened.length = 0;
    world.recording = true;
    world.settings.apiBaseUrl = 'http://new';
    state.recheckService();
    await vi.advanceTimersByTimeAsync(0);
    expect(happened).toEqual(['end', 'signedOut', 'auth', 'wake', 'the backend is back']);
  });
});

describe('a 401', () => {
  it('forgets the account, and leaves an open recording to the person', async () => {
    const { state, world, session, happened } = await signedIn();
    happened.length = 0;
    world.recording = true;
    world.account = [new ApiError(401, 'expired')];
    await state.refreshAccount();
    expect(happened).toEqual(['signedOut', 'clearSessions', 'auth']);
    expect([session.token(), state.accountInfo(), state.state()]).toEqual([null, null, 'auth']);
  });

  it('for a token that is no longer in use leaves the new session alone', async () => {
    const { state, session } = await signedIn();
    session.signIn('', 'token-2', 'new@b.c');
    state.handleUnauthorized('token-1');
    expect(session.token()).toBe('token-2');
  });

  it('for a token that was renewed on the way is asked about again with the new one', async () => {
    const { state, session, account } = start();
    account.mockImplementationOnce(async () => {
      session.keepRenewed('token-2', 'token-1');
      throw new ApiError(401, 'expired');
    });
    await state.checkAfterPageLoad();
    expect([state.state(), session.token()]).toEqual(['main', 'token-2']);
    state.stopHealthPolling();
  });
});

it('ignores an account that was read for somebody who has signed out since', async () => {
  const { state, account } = await signedIn();
  let answer: (account: unknown) => void = () => {};
  account.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  const reading = state.refreshAccount();
  state.signOut('auth');
  answer(REAL);
  await reading;
  expect([state.state(), state.accountInfo()]).toEqual(['auth', null]);
});

it.each([
  ['no answer', new Error('network error'), 0],
  ['an error', new ApiError(500, 'oops'), 1],
])('reads the account again after %s, ever more seldom, and complains once', async (_, failure, complaints) => {
  const { state, world, account, happened } = start();
  world.account = [failure];
  await state.checkAfterPageLoad();
  expect(state.state()).toBe('unreachable');
  // As a computer with two systems does.
  vi.setSystemTime(Date.now() - 7_200_000);
  await vi.advanceTimersByTimeAsync(36_000);
  expect(account).toHaveBeenCalledTimes(4);
  world.account = [REAL];
  await vi.advanceTimersByTimeAsync(40_000);
  expect(state.state()).toBe('main');
  expect(happened.filter((line) => line.startsWith('error: '))).toHaveLength(complaints);
  state.stopHealthPolling();
});

it('sends a state once, and again to a page that has loaded anew', async () => {
  const { state, sent } = await signedIn();
  const before = sent.length;
  state.pushState('test');
  expect(sent).toHaveLength(before);
  state.forgetPushed();
  state.pushState('test');
  expect(sent).toHaveLength(before + 1);
});
