import { expect } from 'vitest';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('dictates, chooses a tone and goes on by the keyboard alone', async ({ desktop, murvo, service }) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp();
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  const isAt = (selector: string) => main.until(`document.activeElement.matches(${JSON.stringify(selector)})`);

  // A list that is open when the speech begins would lie over it.
  await main.click('.rail .tool');
  await isAt('.picker .is-on');
  await main.evaluate('murvo.requestToggle()');
  await main.until('document.querySelector("#home").matches(".is-live")');
  expect(await main.evaluate('document.querySelector(".picker")')).toBeNull();
  await input.press('Escape');
  await main.until('!document.querySelector("#home").matches(".is-live")');

  await main.evaluate('document.querySelector("#tp-model").focus()');
  await input.press('Tab');
  await isAt('.orb');
  await input.press('space');
  await isAt('.act.is-main');
  await desktop.sound.speak(SPEECH);
  await input.press('space');
  // The button that ended the speech is gone; the focus is where one goes on.
  await isAt('#u2-res-copy');

  // A menu that the mouse has opened is the keyboard's too: Space chooses in it, and starts no dictation.
  await main.click('.cell:nth-child(2)');
  await isAt('.picker .is-on');
  await input.press('Down');
  await input.press('space');
  await main.until('document.querySelector(".again b")');
  expect(service.control.find('/v1/rewrite').at(-1)?.json).toMatchObject({ tone: 'formal' });

  await main.evaluate('document.querySelector("#u2-res-done").focus()');
  await input.press('Return');
  await isAt('.orb');

  // Whoever walks on leaves no open menu behind.
  await main.evaluate('document.querySelector("#u2-acct").focus()');
  await input.press('Return');
  await main.until('document.querySelector("[data-place=account] .menu")');
  for (let press = 0; press < 4; press++) await input.press('Tab');
  await main.until('!document.querySelector("[data-place=account] .menu")');
});
