import { expect } from 'vitest';
import { dictate } from '../desktop/dictate';
import { fetchModel, useScriptedModels } from '../desktop/models';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

test.override({ settings: { listenOn: 'local', welcomed: true, uiLanguage: 'en' } });

const HEARD = 'Hello from the test model.';

test('this computer hears, writes and pastes without the service, which learns the texts later, each once', async ({
  desktop,
  murvo,
  service,
}) => {
  await useScriptedModels(murvo, service);
  await murvo.start();
  await murvo.signUp();
  await fetchModel(murvo);
  const editor = await desktop.openEditor();
  await editor.focus();
  const speak = () => dictate(desktop, murvo, () => desktop.sound.speak(SPEECH));
  const journal = () => service.accounts.byEmail('ada@example.org')?.history ?? [];

  const { requests } = service.control;
  const before = requests.length;
  await speak();
  await until('the text', async () => (await editor.text()) === HEARD);
  await murvo.main.until('document.querySelector(".rhead").textContent.trim().endsWith("this computer")');
  await until('its report', () => journal().length === 1);

  service.control.script({ path: '/*', cut: 'before', times: 0 });
  await speak();
  await until('the next text', async () => (await editor.text()) === `${HEARD} ${HEARD}`);
  await murvo.waitForLog('not reported yet');
  expect(journal()).toHaveLength(1);
  const withSound = requests.slice(before).filter(({ parts, size }) => parts || size > 5000);
  expect(withSound).toEqual([]);

  service.control.reset();
  await murvo.waitForLog('local dictations reported: 1 of 1');
  await until('both in the journal', () => journal().length === 2);
  expect(journal().map((entry) => entry.final_text)).toEqual([HEARD, HEARD]);
});
