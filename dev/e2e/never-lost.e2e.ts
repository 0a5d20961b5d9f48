import { expect } from 'vitest';
import type { Murvo } from '../desktop/murvo';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { SPEECH } from '../service/testing';

const EMAIL = 'ada@example.org';

const ready = (murvo: Murvo) => murvo.main.until('murvo.getState().then(({ state }) => state === "main")');

test('killed while a recording goes out, the program sends it after its next start, once', async ({
  desktop,
  murvo,
  service,
}) => {
  await murvo.start();
  await murvo.signUp(EMAIL);

  service.control.script({ path: '/v1/dictate', hang: 'request' }, { path: '/v1/live/*', status: 409, times: 0 });
  await murvo.main.evaluate('murvo.requestToggle()');
  await murvo.waitForLog(/microphone live/);
  await desktop.sound.speak(SPEECH);
  await murvo.main.evaluate('murvo.requestToggle()');
  const [sent] = await service.control.waitFor('/v1/dictate', { timeoutMs: 20_000 });
  await murvo.kill();

  const journal = () => service.accounts.byEmail(EMAIL)?.history ?? [];
  expect(journal()).toEqual([]);
  service.control.reset();
  await murvo.start();
  await ready(murvo);
  await until('the recording in the journal', () => journal().length > 0, { within: 30_000 });
  const [again] = service.control.find('/v1/dictate');
  const sound = (request: typeof sent) => request?.parts?.find(({ name }) => name === 'audio')?.sha256;
  expect(sound(again)).toBe(sound(sent));
  await murvo.waitForLog(/got through/);
  expect(journal()).toHaveLength(1);
});
