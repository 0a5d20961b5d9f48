/*
 * Runs createSignIn against a fake api that records each call with its arguments and gives the
 * answer the test chose for that method. The tests enter through the mail row or Google, then
 * compare three things: the shared box the screen would draw, the list of requests in order, and
 * the addresses remembered. A way in that succeeds ends in a timed pause before the state is read,
 * so time is faked and moved by hand.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createSignIn, type SignInPorts } from './sign-in';

const ok = { ok: true } as const;
/**
 * The outer spaces matter: a trim anywhere on the way would change the recorded argument.
 */
const password = ' correct horse ';
const typed = (given: { email?: string; code?: string; password?: string }) => ({
  email: '',
  code: '',
  password: '',
  ...given,
});

/**
 * A method without an entry in answers resolves to undefined, which the sign-in takes as a
 * failure.
 */
function start(answers: Partial<Record<keyof SignInPorts['api'], unknown>> = {}) {
  const asked: unknown[][] = [];
  const api = Object.fromEntries(
    ['login', 'signup', 'requestReset', 'resetWithCode', 'googleSignIn'].map((method) => [
      method,
      async (...args: unknown[]) => {
        asked.push([method, ...args]);
        // Looked up at the time of the call, so a test may swap an answer between two calls.
        return answers[method as keyof SignInPorts['api']];
      },
    ]),
  ) as SignInPorts['api'];
  const remembered: string[] = [];
  const readState = vi.fn(async () => {});
  const signIn = createSignIn({ api, readState, rememberEmail: (email) => remembered.push(email), changed: () => {} });
  return { signIn, box: signIn.box, asked, remembered, readState };
}

/**
 * Goes through the real first step, so box.email ends up as the trimmed address. That step sends
 * nothing, so asked is still empty on return.
 */
async function atMode(mode: 'login' | 'signup', answers = {}) {
  const run = start(answers);
  run.signIn.openMail();
  await run.signIn.submit(typed({ email: ' ada@example.org ' }));
  run.signIn.turnTo(mode);
  return run;
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it.each([
  ['ada@example', false],
  ['a@b.c', true],
  ['ada@mail.example.org', true],
  ['ada lovelace@example.org', false],
  ['ada@@example.org', false],
])('takes an address that can be one: %s', async (email, good) => {
  const { signIn, box, asked } = start();
  await signIn.submit(typed({ email }));
  expect([box.mode, box.problemIn]).toEqual(good ? ['login', null] : ['email', 'email']);
  // Going from the address to the password is a local step: neither a good nor a bad address
  // reaches the api.
  expect(asked).toEqual([]);
});

it('sends a password as it was typed and lets go of it', async () => {
  const { signIn, asked, remembered, box } = await atMode('login', { login: ok });
  // Not awaited, because after a good answer submit waits on a 650 ms timer that stands still
  // until the test moves it.
  signIn.submit(typed({ password }));
  // Moving by 0 ms lets the pending promises run but not the timer, so done can still be seen
  // before START wipes it.
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toEqual([['login', 'ada@example.org', password]]);
  expect([remembered, box.done]).toEqual([['ada@example.org'], 'mail']);
  // The whole box is searched, so a password left under whatever field would be found.
  expect(JSON.stringify(box)).not.toContain('horse');
});

// Signing up has a least length: 'correct' has 7 characters and the phrase asks for 8. Logging in
// only needs something typed.
it.each([
  ['signup', 'correct', 'Пароль — от 8 символов'],
  ['login', '', 'Введите пароль'],
] as const)('asks for a password that will do before it sends one: %s', async (mode, short, problem) => {
  const { signIn, box, asked } = await atMode(mode);
  await signIn.submit(typed({ password: short }));
  expect([box.problem, asked]).toEqual([problem, []]);
});

it('reads the state when the sign-in has been seen, and is as new after it', async () => {
  const { signIn, box, readState } = await atMode('signup', { signup: ok });
  signIn.submit(typed({ password }));
  // 649 and then 1 make up the 650 ms for which the success is shown; readState must wait for the
  // last of them.
  await vi.advanceTimersByTimeAsync(649);
  expect(readState).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(readState).toHaveBeenCalled();
  expect(box).toMatchObject({ mode: 'email', isMailOpen: false, done: null, working: null });
});

describe('a forgotten password', () => {
  async function atReset(answers = {}) {
    const run = await atMode('login', { requestReset: ok, ...answers });
    await run.signIn.sendCode();
    // Emptied in place, since the fake api keeps pushing to this same array. The requestReset call
    // is dropped, so tests see only what follows.
    run.asked.length = 0;
    return run;
  }

  it('signs in with the mailed code and the new password', async () => {
    const { signIn, box, asked } = await atReset({ resetWithCode: { ok: true, changed: true } });
    signIn.submit(typed({ code: ' 123456 ', password }));
    await vi.advanceTimersByTimeAsync(0);
    // The code loses its spaces, the password keeps them.
    expect(asked).toEqual([['resetWithCode', 'ada@example.org', '123456', password]]);
    expect(box.done).toBe('mail');
  });

  // In the third case the password was changed but nobody was signed in. The old code is of no
  // more use, so the mode goes back to login, and the fixed phrase wins over the message.
  it.each([
    [{ ok: false, message: 'No.' }, 'reset', 'No.'],
    [null, 'reset', 'Код не подошёл — проверьте письмо'],
    [{ ok: false, changed: true, message: 'No answer.' }, 'login', 'Пароль изменён — войдите с новым'],
  ])('says what became of it: %j', async (resetWithCode, mode, problem) => {
    const { signIn, box } = await atReset({ resetWithCode });
    await signIn.submit(typed({ code: '123456', password }));
    expect([box.mode, box.problem, box.working]).toEqual([mode, problem, null]);
  });

  // The mode turns to reset only on an ok answer; an empty message gives way to the general
  // phrase.
  it.each([{ ok: false, message: '' }, null])('claims no letter that was not sent: %j', async (requestReset) => {
    const { box } = await atReset({ requestReset });
    expect([box.mode, box.problem]).toEqual(['login', 'Не получилось отправить код']);
  });
});

describe('Google', () => {
  it('asks what becomes of the dictations made here, and begins again with the answer', async () => {
    // Held in a variable because the second attempt needs another answer from the same api.
    const answers: Record<string, unknown> = { googleSignIn: { ok: false, mergeRequired: true, guest: 3 } };
    const { signIn, box, asked } = start(answers);
    await signIn.google();
    expect(box.guest).toBe(3);
    answers.googleSignIn = ok;
    signIn.google('merge');
    await vi.advanceTimersByTimeAsync(0);
    expect(asked).toEqual([
      ['googleSignIn', undefined],
      ['googleSignIn', 'merge'],
    ]);
    expect([box.guest, box.done]).toEqual([null, 'google']);
  });

  it('is silent when the person said no in the browser', async () => {
    const { signIn, box } = start({ googleSignIn: { ok: false, cancelled: true } });
    await signIn.google();
    expect([box.problem, box.working]).toEqual(['', null]);
  });

  it('keeps nobody waiting for a browser that was closed', async () => {
    // This Google promise never settles, so working stays 'google' until something else clears it.
    const { signIn, box } = await atMode('login', { googleSignIn: new Promise(() => {}), login: { ok: false } });
    signIn.google();
    // Returns at once because the sign-in is busy: no request, and no problem shown.
    await signIn.submit(typed({ password }));
    expect([box.working, box.problem]).toEqual(['google', '']);
    signIn.stopWaiting();
    // Now the login goes out; its refusal has no message, so the phrase for login is shown.
    await signIn.submit(typed({ password }));
    expect([box.working, box.problem]).toEqual([null, 'Не получилось войти — проверьте почту и пароль']);
  });
});
