import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Rig, startHandlers, TOKEN } from './testing';

let rig: Rig;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  rig = await startHandlers();
});
afterEach(async () => {
  vi.useRealTimers();
  await rig.end();
});

const daily = { goal: 5, today: 2, streak: 1 };
const ask = () => rig.ask('traits-daily');

it('asks for the day’s count once a minute, however many want it', async () => {
  rig.service.control.script({ path: '/v1/traits', times: 0, body: { daily } });
  expect(await Promise.all([ask(), ask(), ask()])).toEqual([daily, daily, daily]);
  vi.advanceTimersByTime(59_000);
  await ask();
  expect(rig.asked()).toEqual(['GET /v1/traits']);
  vi.advanceTimersByTime(2000);
  await ask();
  expect(rig.asked()).toEqual(['GET /v1/traits']);

  rig.world.token = 'another';
  await ask();
  expect(rig.asked()).toHaveLength(1);
  rig.service.control.script({ path: '/v1/traits/answers', body: {}, delayMs: 200 });
  const answering = rig.ask('traits-answers', { answers: {} });
  await ask();
  await answering;
  await ask();
  expect(rig.asked()).toHaveLength(3);
  const line = `INFO traits daily: ${JSON.stringify(daily)}`;
  expect(rig.world.log).toEqual([line, line, line]);
});

it('stays dark without figures, and signs nobody out', async () => {
  rig.service.control.script({ path: '/v1/traits', status: 401 }, { path: '/v1/traits', body: {} });
  expect([await ask(), rig.world.token]).toEqual([null, TOKEN]);
  expect([await ask(), await ask()]).toEqual([null, null]);
  expect(rig.asked()).toHaveLength(2);
});

it('tells nobody the count of the person before them', async () => {
  const theirs = { ...daily, today: 4 };
  rig.service.control.script(
    { path: '/v1/traits', body: { daily }, delayMs: 200 },
    { path: '/v1/traits', body: { daily: theirs } },
  );
  const before = ask();
  rig.world.token = 'another';
  expect([await ask(), await before]).toEqual([theirs, daily]);
});
