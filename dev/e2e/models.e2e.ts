import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import { dictate } from '../desktop/dictate';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('a model is fetched from the window, which tells how it goes and why it fails', async ({ murvo, service }) => {
  const { main } = murvo;
  const catalogue = path.join(murvo.data, 'catalogue.json');
  const models = (await (await fetch(`${service.url}/models/catalogue.json?pace=700`)).json()) as {
    max: { files: { sha256: string }[] };
  };
  for (const file of models.max.files) file.sha256 = '';
  writeFileSync(catalogue, JSON.stringify(models));
  murvo.environment.MURVO_MODEL_CATALOGUE = catalogue;
  await murvo.start();
  await murvo.signUp();
  const row = (tier: string, text: string) =>
    main.until(`document.querySelector("[data-tier=${tier}]").textContent.includes(${JSON.stringify(text)})`);

  await main.click('#tp-model');
  await main.click('#u2-models .ears .fam');
  await row('fast', 'Downloaded');
  await main.click('[data-tier=max]');
  await row('max', "This build of Murvo doesn't know where to get the model");

  await main.click('[data-tier=exact]');
  await row('exact', '% · ');
  await main.click('[data-tier=exact]');
  await row('exact', '0.1 GB');
  await main.click('[data-tier=exact]');
  await row('exact', 'Downloaded');
  expect(service.control.find('/models/*/exact.bin').at(-1)?.headers.range).toMatch(/^bytes=\d+-$/);
  // Nobody has to wait for it at the first dictation.
  await murvo.waitForLog(/local ear: scripted-whisper loaded and warmed/);
});

test('a dictation becomes a text also when the process that hears it dies, and when its model is damaged', async ({
  desktop,
  murvo,
  service,
}) => {
  const catalogue = path.join(murvo.data, 'catalogue.json');
  writeFileSync(catalogue, await (await fetch(`${service.url}/models/catalogue.json`)).text());
  murvo.environment.MURVO_MODEL_CATALOGUE = catalogue;
  await murvo.start();
  await murvo.signUp();
  await murvo.main.evaluate('murvo.saveSettings({ listenOn: "local" }).then(() => murvo.localEarDownload("fast"))');
  await murvo.waitForLog(/loaded and warmed/);
  const editor = await desktop.openEditor();
  await editor.focus();
  const speak = () => dictate(desktop, murvo, () => desktop.sound.speak(SPEECH));
  const host = () => murvo.processes().find(({ name }) => name === 'murvo-parakeet')?.id ?? 0;

  const stuck = host();
  process.kill(stuck, 'SIGSTOP');
  await speak();
  process.kill(stuck, 'SIGKILL');
  await until('the text', async () => (await editor.text()) === 'Hello from the test model.');

  const tokens = path.join(murvo.data, 'models/scripted-parakeet/tokens.txt');
  writeFileSync(tokens, Buffer.alloc(readFileSync(tokens).length, 'x'));
  process.kill(host(), 'SIGKILL');
  await speak();
  await until('what the service heard', async () => (await editor.text()).includes('forward'));
});
