import { expect } from 'vitest';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { toldEar } from '../service/told-ear';

test.override({ serviceOptions: { ear: toldEar(() => 'What they had said.') } });

test('a quit in the middle of a sentence loses none of it', async ({ desktop, murvo, service }) => {
  await murvo.start();
  await murvo.signUp('ada@example.org');
  await murvo.main.evaluate('murvo.requestToggle()');
  await murvo.waitForLog(/microphone live/);
  await desktop.sound.speak(SPEECH);
  expect(await murvo.quit()).toBe(0);

  const journal = () => service.accounts.byEmail('ada@example.org')?.history ?? [];
  expect(journal()).toEqual([]);
  await murvo.start();
  await until('the sentence in the journal', () => journal().length > 0, { within: 30_000 });
  expect(journal()).toHaveLength(1);
});
