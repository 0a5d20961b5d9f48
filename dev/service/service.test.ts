/*
 * Tests the service from outside through HTTP requests, while holding its object to reach the
 * mailbox, the accounts and the control. The first group follows accounts through sign-up,
 * restart, password reset and token renewal. The second covers the control, which scripts failures
 * and records requests. Each test starts a service of its own, so no state passes from one to the
 * next.
 */
import { mkdtempSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { ada, endServicesAfterEach, recording, startService } from './testing';

// Called at the top level, so its clean-up covers the tests of both groups, including those that
// start two services.
endServicesAfterEach();

describe('accounts', () => {
  it('keeps accounts and sessions over a restart, without a password or token in the file', async () => {
    // The 'data' folder does not exist yet inside the new temporary one, so the service has to
    // create it.
    const dataFile = path.join(mkdtempSync(path.join(tmpdir(), 'murvo-service-')), 'data', 'state.json');
    const first = await startService({ dataFile });
    const { body } = await first.call('POST', '/auth/signup', { json: ada });
    // The first service ends before the file is read, so the second can know the account only from
    // what was saved.
    await first.service.close();

    const text = readFileSync(dataFile, 'utf8');
    // Finding the address shows that the account was written at all; without it the two checks
    // below would also pass on an empty file.
    expect(text).toContain(ada.email);
    expect(text).not.toContain(ada.password);
    expect(text).not.toContain(body.access_token);
    // The mask 0o077 picks the permission bits of group and others. A mode of 0o600 gives 0, while
    // 0o644 would give 0o044 and fail.
    expect(statSync(dataFile).mode & 0o077).toBe(0);

    const second = await startService({ dataFile });
    // The token comes from the first service, so this shows that its session outlived the restart,
    // although the file does not contain the token itself.
    expect((await second.call('GET', '/v1/account', { token: body.access_token })).body).toMatchObject({
      email: ada.email,
      anonymous: false,
    });
    expect((await second.call('POST', '/auth/login', { json: ada })).status).toBe(200);
  });

  it('refuses what it must', async () => {
    const { call } = await startService();
    // This account must exist before the cases run: the first one expects a conflict with it, and
    // the wrong password needs an account to be wrong for.
    await call('POST', '/auth/signup', { json: ada });
    const cases: [string, unknown, number][] = [
      ['/auth/signup', ada, 409],
      ['/auth/signup', { ...ada, email: 'nobody' }, 422],
      ['/auth/signup', { email: 'b@example.org', password: 'short' }, 422],
      ['/auth/login', { ...ada, password: 'wrong password' }, 401],
      ['/auth/login', { email: 'b@example.org', password: ada.password }, 401],
      ['/auth/login', { email: 5 }, 422],
    ];
    // The cases share one service and run in order. The sign-up of the second address is refused
    // for its short password, so the later login meets an unknown account and gets the same 401 as
    // a wrong password. The path is passed as a message to name the failing case.
    for (const [where, json, status] of cases) expect((await call('POST', where, { json })).status, where).toBe(status);
    expect((await call('GET', '/v1/account')).status).toBe(401);
    expect((await call('GET', '/v1/account', { token: 'made-up' })).status).toBe(401);
  });

  it('sets a new password with a mailed code, once, and ends the old sessions', async () => {
    const { call, service } = await startService();
    const { body } = await call('POST', '/auth/signup', { json: ada });
    // An unknown address gets the same 200 as a known one; only the empty mailbox shows that
    // nothing was sent.
    expect((await call('POST', '/auth/request-reset', { json: { email: 'b@example.org' } })).status).toBe(200);
    expect(service.mailbox.mails).toEqual([]);
    await call('POST', '/auth/request-reset', { json: { email: ada.email } });
    const code = service.mailbox.mails[0]?.code;
    const reset = { email: ada.email, code, new_password: 'battery staple' };
    // The wrong code comes first, to show that a failed try does not use up the right one. The
    // same request then works once and is refused the second time.
    expect((await call('POST', '/auth/reset-code', { json: { ...reset, code: 'wrong' } })).status).toBe(400);
    expect((await call('POST', '/auth/reset-code', { json: reset })).status).toBe(200);
    expect((await call('POST', '/auth/reset-code', { json: reset })).status).toBe(400);
    // This token was issued at sign-up, before the reset, and must no longer open the account.
    expect((await call('GET', '/v1/account', { token: body.access_token })).status).toBe(401);
    expect((await call('POST', '/auth/login', { json: { ...ada, password: 'battery staple' } })).status).toBe(200);
  });

  it('hands out a renewed token that works beside the old one', async () => {
    const { call, service } = await startService();
    const { body } = await call('POST', '/auth/signup', { json: ada });
    // Shows that an ordinary answer carries no new token, so the header seen below must come from
    // the renewal.
    expect((await call('GET', '/v1/account', { token: body.access_token })).headers.get('x-murvo-session')).toBeNull();
    service.accounts.renewNextAnswer();
    const renewed = (await call('GET', '/v1/account', { token: body.access_token })).headers.get('x-murvo-session');
    expect(renewed).toBeTruthy();
    // The old token is tried as well, since requests already under way may still carry it.
    for (const token of [body.access_token, renewed]) {
      expect((await call('GET', '/v1/account', { token })).status).toBe(200);
    }
  });
});

describe('control', () => {
  it('scripts answers in order and then answers as always', async () => {
    const { call, service } = await startService();
    // Each entry serves one request to its path, in the order given. The fourth call finds none
    // left and reaches the real handler.
    service.control.script(
      { path: '/healthz', status: 503, body: { detail: 'Out for lunch.' } },
      { path: '/healthz', cut: 'before' },
      { path: '/healthz', cut: 'after' },
    );
    expect(await call('GET', '/healthz')).toMatchObject({ status: 503, body: { detail: 'Out for lunch.' } });
    // A cut connection gives no status to look at, so the call itself rejects.
    await expect(call('GET', '/healthz')).rejects.toThrow();
    await expect(call('GET', '/healthz')).rejects.toThrow();
    expect((await call('GET', '/healthz')).body).toEqual({ status: 'ok' });
  });

  it('loses only the answer when it is cut after the work', async () => {
    const { call, service } = await startService();
    service.control.script({ path: '/auth/signup', cut: 'answered' });
    await expect(call('POST', '/auth/signup', { json: ada })).rejects.toThrow();
    // The sign-up seemed to fail, yet the login works: the account was made and only the answer
    // was lost.
    expect((await call('POST', '/auth/login', { json: ada })).status).toBe(200);
  });

  it('never answers, before the headers or after them', async () => {
    const { service } = await startService();
    // The first entry holds back the whole answer, so fetch itself rejects. The second lets the
    // headers through and stalls the body, so fetch succeeds with 200 and only reading the text
    // fails.
    service.control.script({ path: '/healthz', hang: 'request' }, { path: '/healthz', hang: 'body' });
    // A function and not a shared value, because the 200 ms start to run when the signal is
    // created. The signal given to fetch also ends the reading of the body.
    const patience = () => ({ signal: AbortSignal.timeout(200) });
    await expect(fetch(`${service.url}/healthz`, patience())).rejects.toThrow();
    const answer = await fetch(`${service.url}/healthz`, patience());
    expect(answer.status).toBe(200);
    await expect(answer.text()).rejects.toThrow();
  });

  it('records requests so that a recording sent twice shows', async () => {
    const { call, service } = await startService();
    const sound = Buffer.from('the same bytes');
    // The sound stays the same and only the tone changes, which is what the comparison of hashes
    // at the end relies on.
    for (const tone of ['none', 'friendly']) {
      await call('POST', '/v1/dictate?x=1', { token: 'made-up', form: recording(sound, { tone }) });
    }
    const [first, second] = await service.control.waitFor('/v1/dictate', { times: 2 });
    // The made-up token is refused with 401, and the request is recorded all the same, with its
    // parts.
    expect(first).toMatchObject({ method: 'POST', query: 'x=1', status: 401 });
    expect(first?.headers['x-murvo-device']).toBe('test-device');
    // A plain field shows its text and a file its name, so one column can describe both kinds of
    // part.
    expect(first?.parts?.map(({ name, text, file, type }) => [name, text ?? file, type])).toEqual([
      ['audio', 'clip.webm', 'audio/webm'],
      ['tone', 'none', undefined],
    ]);
    // The hash of the sound alone matches across the two requests, while the hash of the whole
    // body differs. A repeated recording can therefore be told only by its part.
    expect(first?.parts?.[0]?.sha256).toBe(second?.parts?.[0]?.sha256);
    expect(first?.sha256).not.toBe(second?.sha256);
  });

  it('is open to other processes only when asked for, and never to a web page', async () => {
    const closed = await startService();
    // Without the option the control routes answer like a path that does not exist.
    expect((await closed.call('GET', '/control/requests')).status).toBe(404);
    const { call } = await startService({ controlOverHttp: true });
    await call('POST', '/control/script', { json: { path: '/healthz', status: 500 } });
    expect((await call('GET', '/healthz')).status).toBe(500);
    expect((await call('GET', '/control/requests?path=/healthz')).body.requests).toHaveLength(1);
    await call('POST', '/auth/signup', { json: ada });
    await call('POST', '/control/fill', { json: { email: ada.email } });
    const token = (await call('POST', '/auth/login', { json: ada })).body.access_token;
    // The name is valid, so the 422 comes from the limit on the number of roles, which the fill
    // has reached.
    expect((await call('POST', '/v1/roles', { token, json: { name: 'One more', note: '' } })).status).toBe(422);
    await call('POST', '/control/expire-tokens', { json: { email: ada.email } });
    // The same token was accepted just before, as a 422 and not a 401 shows, so it is the expiry
    // that ends it.
    expect((await call('GET', '/v1/account', { token })).status).toBe(401);
    // An origin header is what browsers add to requests from a page. Even with the control
    // switched on, it leads to a 404.
    const page = { headers: { origin: 'http://example.org' } };
    expect((await call('GET', '/control/requests', page)).status).toBe(404);
  });
});
