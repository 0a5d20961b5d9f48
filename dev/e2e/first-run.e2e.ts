import { expect } from 'vitest';
import type { Desktop } from '../desktop/desktop';
import type { Murvo } from '../desktop/murvo';
import type { Page } from '../desktop/pages';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

const email = 'ada@example.org';
const password = 'correct horse';

const page = (number: number) => `document.querySelector('.ob-step:nth-of-type(${number + 1}).is-on')`;
const isHome = '!U2.isOb() && !document.documentElement.classList.contains("is-changing")';
const focused = (name: string) => `document.activeElement.name === '${name}'`;

async function enterMail({ input }: Desktop, main: Page): Promise<void> {
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  await main.until('!document.documentElement.classList.contains("u2-boot")');
  await main.click('.auth .btn:nth-of-type(2)');
  await main.until(focused('email'));
  await input.type(email);
  await input.press('Return');
  await main.until(focused('password'));
}

async function signUp(desktop: Desktop, main: Page): Promise<void> {
  await enterMail(desktop, main);
  await main.click('.auth-links .link');
  await main.until(`${focused('password')} && document.activeElement.autocomplete === 'new-password'`);
  await desktop.input.type(password);
  await desktop.input.press('Return');
  await main.until(page(1));
}

/** Signed in, and on this page of the first launch. */
async function startAt(murvo: Murvo, number: number): Promise<void> {
  await murvo.start();
  await murvo.signUp(email, password);
  await murvo.main.until(page(1));
  await murvo.main.evaluate(`U2.obGo(${number})`);
  await murvo.main.until(page(number));
}

test('leads a new person from an empty folder to the first text in another window', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  service.warm();
  const editor = await desktop.openEditor();
  await murvo.start();
  await signUp(desktop, main);
  expect(await main.evaluate('document.querySelector(".ob-step.is-on h1").textContent')).toBe('Hello, Ada');
  await input.press('Return');

  await main.until(page(2));
  await main.click('.miccard .foot .btn');
  await main.until('document.querySelector(".miccard.is-listen")');
  await desktop.sound.speak(SPEECH);
  await main.until('document.querySelector(".miccard.is-ok")');
  await input.press('Return');

  await main.until(page(3));
  await main.fill('[data-side=speak] input', 'engl');
  await input.press('Return');
  await main.until('murvo.getState().then(({ settings }) => settings.sourceLanguage === "en")');
  await main.click('.ob-next');

  await main.until(page(4));
  await input.hold('ctrl', 'space');
  await main.until('document.querySelector(".keytest").textContent.includes("It works")');
  await input.release('space', 'ctrl');
  await main.until('!document.querySelector(".keypic.is-held")');
  await input.press('Return');

  await main.until(page(5));
  for (let question = 1; question <= 5; question++) {
    await main.until(`document.querySelector('.ob-step.is-on .cap').textContent.includes('${question} of 5')`);
    await main.click('.answers button');
  }
  await main.until('!document.querySelector(".ob-next").disabled');
  await input.press('Return');
  await main.until(page(6));
  await main.click('.ob-open');
  await main.until(isHome);
  expect(await main.evaluate('murvo.getState().then(({ settings }) => settings.welcomed)')).toBe(true);

  await editor.focus();
  await input.press('ctrl', 'space');
  await murvo.waitForLog(/microphone live/);
  await desktop.sound.speak(SPEECH);
  await input.press('ctrl', 'space');
  expect(await until('the text in the editor', editor.text, { within: 30_000 })).toMatch(/^Go forward .+\.$/);
  // The service compares the streamed pieces with the whole recording's checksum.
  await murvo.waitForLog(/live take used: \d+ pieces/);
});

test('gives a new password for the mailed code, also when only the sign-in after it fails', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  await service.accounts.signup(email, 'a forgotten one');
  await murvo.start();
  await enterMail(desktop, main);
  await main.click('.auth-links .link:nth-of-type(2)');
  await main.until(focused('code'));
  service.control.script({ path: '/auth/login', status: 503 });
  await input.type(service.mailbox.mails[0]?.code ?? '');
  await main.fill('[name=password]', password);
  await input.press('Return');
  await main.until('document.querySelector("#auth-problem").textContent.includes("sign in with the new one")');

  await main.until(focused('password'));
  await input.type(password);
  await input.press('Return');
  await main.until(page(1));
});

test('stays where the person is without a connection, and begins anew when they are signed out', async ({
  murvo,
  service,
}) => {
  const { main } = murvo;
  await startAt(murvo, 2);
  await main.click('.miccard .foot .btn');
  await main.until('document.querySelector(".miccard.is-listen")');
  await main.evaluate('murvo.logout()');
  await main.until(page(0));

  await main.evaluate(`murvo.login('${email}', '${password}')`);
  await main.until(page(1));
  await main.evaluate('U2.obGo(2)');
  await main.until('document.querySelector(".miccard.is-idle")');
  await main.evaluate('U2.obGo(3)');
  service.control.script({ path: '/healthz', times: 0, status: 503 });
  await main.until('murvo.getState().then(({ state }) => state === "unreachable")', { within: 40_000 });
  expect(await main.evaluate(page(3))).toBeTruthy();
  service.control.reset();
  await main.until('murvo.getState().then(({ state }) => state === "main")', { within: 40_000 });
  expect(await main.evaluate(page(3))).toBeTruthy();
});

test('lets the key rest only while somebody tries it in the window', async ({ desktop, murvo }) => {
  const { input } = desktop;
  const editor = await desktop.openEditor();
  await startAt(murvo, 4);
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  await input.hold('ctrl', 'space');
  await murvo.main.until('document.querySelector(".keypic.is-held")');
  // Left while it is held: the release never reaches the window.
  await editor.focus();
  await murvo.main.until('!document.querySelector(".keypic.is-held")');
  await input.release('space', 'ctrl');
  expect(murvo.log()).not.toContain('microphone live');

  await input.press('ctrl', 'space');
  await murvo.waitForLog('microphone live');
  await input.press('ctrl', 'space');
});

test('can be walked through by keyboard alone, and says where the person is', async ({ desktop, murvo }) => {
  const { main } = murvo;
  await startAt(murvo, 1);
  await desktop.input.focusWindow(await desktop.input.findWindow('name', '^Murvo$'));
  for (let number = 1; number <= 4; number++) {
    await main.until(page(number));
    const controls = `[...document.querySelectorAll('.ob-step.is-on button, .ob-step.is-on input, .ob-foot button')]
      .filter((one) => one.offsetParent && one.tabIndex === 0 && !one.disabled)`;
    const count = Number(await main.evaluate(`${controls}.length`));
    const met = new Set<unknown>();
    for (let press = 0; press < count; press++) {
      await desktop.input.press('Tab');
      met.add(await main.evaluate(`${controls}.indexOf(document.activeElement)`));
    }
    expect([number, met.size, met.has(-1)]).toEqual([number, count, false]);
    expect(await main.evaluate('document.querySelector(".ob-steps [role=status]").textContent')).toContain(
      `Step ${number} of 5`,
    );
    await main.evaluate('document.querySelector(".ob-foot button:not([disabled]):last-child, .ob-foot .link").focus()');
    await desktop.input.press('Return');
  }
});
