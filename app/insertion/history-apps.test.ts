import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ApiError } from '../service/answers';
import { createHistoryApps } from './history-apps';

const CHROME = { name: 'Chrome', c: '#4285F4', l: 'C', cls: 'google-chrome' };
let userData: string;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'apps-'));
  vi.useFakeTimers({ now: 1_000_000 });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(userData, { recursive: true });
});

type Items = readonly { id: string; app: unknown }[];

function memory({ stored = {}, apps = {} }: { stored?: object; apps?: object } = {}) {
  writeFileSync(join(userData, 'history-apps.json'), JSON.stringify(stored));
  const service = {
    get: vi.fn(async (_token: string): Promise<unknown> => ({ apps })),
    set: vi.fn(async (_token: string, _items: Items): Promise<unknown> => ({})),
  };
  const handleUnauthorized = vi.fn();
  const session = { token: 'secret' as string | null, owner: 'ada' };
  const logger = { info: vi.fn(), warn: vi.fn() };
  const who = { token: () => session.token, owner: () => session.owner };
  const history = createHistoryApps({ userData, logger, ...who, service: () => service, handleUnauthorized });
  const onDisk = () => JSON.parse(readFileSync(join(userData, 'history-apps.json'), 'utf8'));
  return { history, service, handleUnauthorized, session, onDisk };
}

it('keeps the program and the times of a dictation, and sends them in one go', async () => {
  const { history, service, onDisk } = memory();
  history.rememberHistoryApp('a1', CHROME);
  await vi.advanceTimersByTimeAsync(1000);
  history.rememberHistoryFacts('a1', { ear: 'cloud', ms: 420 });
  history.rememberHistoryApp(null, CHROME);
  expect(onDisk()).toEqual({ a1: { ...CHROME, ear: 'cloud', ms: 420, at: 1_000_000, up: 0, owner: 'ada' } });

  await vi.advanceTimersByTimeAsync(3900);
  expect(service.set).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(service.set.mock.calls).toEqual([['secret', [{ id: 'a1', app: { ...CHROME, ear: 'cloud', ms: 420 } }]]]);
  expect(onDisk().a1.up).toBe(1);
  expect(service.get).not.toHaveBeenCalled();
});

it('sends an entry again that was rewritten while it was under way', async () => {
  const { history, service, onDisk } = memory();
  history.rememberHistoryApp('a1', CHROME);
  service.set.mockImplementationOnce(async () => history.rememberHistoryFacts('a1', { ear: 'cloud', ms: 5 }));
  await vi.advanceTimersByTimeAsync(4000);
  expect(onDisk().a1.up).toBe(0);
  await vi.advanceTimersByTimeAsync(4000);
  expect(service.set).toHaveBeenCalledTimes(2);
  expect(onDisk().a1.up).toBe(1);
});

it('sends nobody where the texts of somebody else went', async () => {
  const { history, service, session } = memory();
  history.rememberHistoryApp('a1', CHROME);
  session.owner = 'bob';
  await vi.advanceTimersByTimeAsync(4000);
  expect(service.set).not.toHaveBeenCalled();
  session.owner = 'ada';
  await history.syncHistoryApps();
  expect(service.set).toHaveBeenCalledOnce();
});

it('keeps what was sent before a failure', async () => {
  const stored = Object.fromEntries(Array.from({ length: 850 }, (_, i) => [`id${i}`, { name: 'X', up: 0 }]));
  const { history, service, onDisk } = memory({ stored });
  const sent = () => Object.values<{ up: number }>(onDisk()).filter(({ up }) => up === 1).length;
  service.set.mockResolvedValueOnce({}).mockRejectedValueOnce(new Error('network error'));
  await history.syncHistoryApps();
  expect(sent()).toBe(400);
  await history.syncHistoryApps();
  expect(service.set.mock.calls.map(([, items]) => items.length)).toEqual([400, 400, 400, 50]);
  expect(sent()).toBe(850);
});

it('takes what other computers know, at most once a minute', async () => {
  const apps = { 'AB-12': { name: 'Word' }, cd34: { name: 'Slack' }, bad: 'text' };
  const { history, service, session } = memory({ stored: { ab12: { name: 'Chrome', up: 1, at: 5 } }, apps });
  expect(await history.syncHistoryApps()).toBe(true);
  expect(Object.keys(history.all()).sort()).toEqual(['ab12', 'cd34']);
  expect(history.all().cd34).toEqual({ name: 'Slack', up: 1, at: 1, owner: 'ada' });
  expect(await history.syncHistoryApps()).toBe(false);
  expect(service.get).toHaveBeenCalledTimes(1);

  // Somebody else sees none of it, and need not wait for their own.
  session.owner = 'bob';
  service.get.mockResolvedValueOnce({ apps: { ef56: { name: 'Kate' } } });
  await history.syncHistoryApps();
  expect(Object.keys(history.all())).toEqual(['ab12', 'ef56']);
});

it('forgets the oldest first, and those of other computers before its own', () => {
  const stored = Object.fromEntries(Array.from({ length: 2500 }, (_, i) => [`id${i}`, { name: 'X', at: 10 + i }]));
  const { history, onDisk } = memory({ stored: { ...stored, id1200: { name: 'theirs', at: 1 } } });
  history.rememberHistoryApp('new', CHROME);
  expect(Object.keys(onDisk())).toHaveLength(2500);
  expect(onDisk()).not.toHaveProperty('id1200');
});

it('signs out on a refused token, and stays quiet without one', async () => {
  const { history, service, handleUnauthorized, session } = memory();
  service.get.mockRejectedValue(new ApiError(401, 'expired'));
  await history.syncHistoryApps();
  expect(handleUnauthorized).toHaveBeenCalledWith('secret');
  session.token = null;
  expect(await history.syncHistoryApps()).toBe(false);
  expect(service.get).toHaveBeenCalledTimes(1);
});
