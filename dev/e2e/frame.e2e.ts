import { expect } from 'vitest';
import { test } from '../desktop/testing';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('is reached and led by the keyboard alone', async ({ desktop, murvo }) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp();
  await main.until('!U2.root.hidden && document.querySelector("#u2-acct")');
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));

  // One round with Tab meets every control that can be seen, and each shows that it has the focus.
  const controls = `[...document.querySelectorAll('.tbar button, .side button')].filter((one) => one.offsetParent)`;
  const met = new Set<unknown>();
  const count = Number(await main.evaluate(`${controls}.length`));
  for (let press = 0; press < 60 && met.size < count; press++) {
    await input.press('Tab');
    const found = await main.evaluate(`(() => {
      const index = ${controls}.indexOf(document.activeElement);
      return index < 0 || getComputedStyle(document.activeElement).outlineStyle === 'none' ? null : index;
    })()`);
    if (found !== null) met.add(found);
  }
  expect(met.size).toBe(count);

  await main.evaluate('document.querySelector("[data-s=journal]").focus()');
  await input.press('Return');
  await main.until('U2.screen() === "journal"');
  await main.evaluate('document.querySelector("#u2-acct").focus()');
  await input.press('Return');
  await input.press('Tab');
  await input.press('Tab');
  await input.press('Tab');
  await input.press('Return');
  // Signing out is asked about, and Escape is a no.
  await main.until('document.activeElement.id === "u2-confirm-no"');
  await input.press('Escape');
  await main.until('document.querySelector("#u2-confirm").hidden');
  expect(await main.evaluate('murvo.getState().then(({ state }) => state)')).toBe('main');
});

test('closes one thing at a time with Escape', async ({ desktop, murvo }) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp();
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));

  await main.click('.aa');
  await main.until('document.activeElement === document.querySelector(".comp textarea")');
  await input.type('half a sentence');
  await main.click('#u2-acct');
  await main.until('document.querySelector("[data-place=account] .menu")');
  await input.press('Escape');
  await main.until('!document.querySelector("[data-place=account] .menu")');
  expect(await main.evaluate('document.querySelector("#home").matches(".is-type")')).toBe(true);
  await input.press('Escape');
  await main.until('!document.querySelector("#home").matches(".is-type")');

  await main.click('#tp-langs');
  await main.until('!document.querySelector("#u2-langs").hidden');
  await main.evaluate('void U2.confirm("Sure?").then((yes) => { window.answer = yes; })');
  await input.press('Escape');
  await main.until('window.answer === false');
  expect(await main.evaluate('document.querySelector("#u2-langs").hidden')).toBe(false);
  await input.press('Escape');
  await main.until('document.querySelector("#u2-langs").hidden');
});

test('says that the service is away until it is back, on every screen', async ({ murvo, service }) => {
  const { main } = murvo;
  await murvo.start();
  await murvo.signUp();
  service.control.script({ path: '/healthz', times: 0, status: 503 });
  await main.until('document.querySelector(".off")', { within: 40_000 });
  await main.click('[data-s=words]');
  await main.until('U2.screen() === "words"');
  expect(await main.evaluate('document.querySelector(".off b").textContent')).toBe("Can't reach Murvo");
  service.control.reset();
  await main.until('!document.querySelector(".off")', { within: 40_000 });
});

test('puts a text into the window that is picked', async ({ desktop, murvo }) => {
  const { main } = murvo;
  const editor = await desktop.openEditor();
  await murvo.start();
  await murvo.signUp();
  await desktop.input.focusWindow(await desktop.input.findWindow('name', '^Murvo$'));
  await main.evaluate('void U2.pastePick(document.querySelector("#u2-acct"), "Good morning")');
  await main.until('document.querySelector(".targets .is-active")');
  await desktop.input.press('Return');
  await main.until('document.querySelector(".told")?.textContent.includes("Inserted into")');
  expect(await editor.text()).toBe('Good morning');
  await main.until('!document.querySelector(".paste")');
});

test('keeps nothing of one person for the next', async ({ murvo }) => {
  const { main } = murvo;
  await murvo.start();
  await murvo.signUp('ada@example.org');
  await main.evaluate('window.isOld = true');
  await main.evaluate('murvo.logout()');
  await main.until('U2.isOb()');
  await main.evaluate('void U2.api.signup("bob@example.org", "correct horse")');
  await main.until('!window.isOld && U2?.acctInfo().email === "bob@example.org"');
});
