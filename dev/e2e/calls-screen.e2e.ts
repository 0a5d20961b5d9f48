import { expect } from 'vitest';
import { SPEECH } from '../desktop/sound';
import { test as plain } from '../desktop/testing';
import { toldEar } from '../service/told-ear';

/** What the service hears next in the call. */
const heard: string[] = [];
const test = plain
  .override('serviceOptions', { ear: toldEar(() => heard.shift() ?? '') })
  .override('settings', { welcomed: true, uiLanguage: 'en', callsCloud: true, callsTo: 'en' });

test('shows a call line by line, answers questions while the next one is typed, and keeps it', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input, sound } = desktop;
  await murvo.start();
  await murvo.signUp();
  const text = (selector: string) => `document.querySelector(${JSON.stringify(selector)})?.textContent ?? ""`;
  const shows = (selector: string, words: string) =>
    main.until(`(${text(selector)}).includes(${JSON.stringify(words)})`, { within: 20_000 });
  const choose = async (side: string, code: string) => {
    await main.click(`#u2-calls [data-side=${side}]`);
    await main.click(
      `.lang-side[data-side=${side}] .chip[data-code=${code}], .lang-side[data-side=${side}] .opt[data-code=${code}]`,
    );
    await input.press('Escape');
  };

  await main.click('[data-s=calls]');
  await choose('speak', 'en');
  await choose('write', 'de');
  await main.click('#cl-go');
  await shows('#cl-go', 'Stop');
  heard.push('go forward ten meters by friday');
  await sound.play(SPEECH);
  await shows('#calls-lines', 'Geh vorwärts zehn Meter');

  // A dictation into another program leaves the call before the person's eyes.
  await input.press('ctrl', 'space');
  await murvo.waitForLog('recording started');
  await input.press('ctrl', 'space');
  await murvo.pill.until('document.body.innerText.includes("Geh vorwärts zehn Meter")');
  expect(await main.evaluate('U2.screen()')).toBe('calls');

  const asked = '/v1/calls/cloud/ask';
  service.control.script({ path: asked, delayMs: 1500 });
  await main.fill('#u2-calls .ask input', 'How many meters?');
  await input.press('Return');
  await input.type('And wh');
  await shows('#calls-lines .answer', 'Go forward ten meters');
  await input.type('en?');
  expect(await main.evaluate('document.activeElement.value')).toBe('And when?');

  await main.click('#cl-go');
  await shows('#cl-go', 'Listen');
  await main.click('[data-tab=hist]');
  await shows('.past .gist', 'Geh vorwärts zehn Meter');
  await main.click('.past');
  await main.click('#calls-hist [data-act=summary]');
  await shows('#calls-hist .point', 'Go forward ten meters');
  expect(await main.evaluate(text('#calls-hist .qa'))).toContain('How many meters?');
  service.control.script({ path: asked, delayMs: 1500 });
  await main.fill('#calls-hist .ask input', 'meters');
  await input.press('Return');
  await input.type('Who');
  await main.until('document.querySelectorAll("#calls-hist .answer").length === 2');
  expect(await main.evaluate('document.activeElement.value')).toBe('Who');
}, 90_000);
