import { expect, it, vi } from 'vitest';
import { createLostSound } from './lost-sound';

const HOST = 7;

function start(clients: number[] | null) {
  const list = async () => clients?.map((id) => ({ properties: { 'application.process.id': String(id) } })) ?? null;
  const app = { hostPid: () => HOST, renewHost: vi.fn(async () => {}) };
  return createLostSound({ logger: { warn() {} }, sound: { list }, app });
}

it.each([
  ['does not know the pages any more', [1, 2], true],
  ['knows them, but has no microphone', [1, HOST], false],
  ['does not answer', null, false],
])('a sound server that %s', async (_, clients, isLost) => {
  expect(await start(clients).isLost()).toBe(isLost);
});

it('the windows do not come and go with each press when that does not help', async () => {
  const sound = start([]);
  await sound.renew();
  expect(await sound.isLost()).toBe(false);
});
