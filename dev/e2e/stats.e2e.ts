import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { sampleAccount } from '../service/data/samples';

const EMAIL = 'ada@example.org';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('counts what was dictated, walks through the calendar, and reads again what did not load', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp(EMAIL);
  const account = sampleAccount(service.accounts, EMAIL);
  const reads = (selector: string, text: string) =>
    main.until(`document.querySelector(${JSON.stringify(selector)})?.textContent.trim() === ${JSON.stringify(text)}`);

  service.control.script({ path: '/v1/insights', status: 500, delayMs: 300 });
  await main.click('[data-s=stats]');
  await main.click('.is-lost .btn');
  await reads('.records .figures b', String(account.history.length));
  await reads('.done .cap', 'What Murvo did this week');

  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  await main.evaluate('document.querySelector("[data-unit=day]").focus()');
  await input.press('Return');
  await main.until('document.querySelector(".when").textContent.startsWith("Today, ")');
  expect(await main.evaluate('document.querySelectorAll(".chart li").length')).toBe(6);
  // Over "Week" and "Month".
  for (const key of ['Tab', 'Tab', 'Tab', 'Return']) await input.press(key);
  await main.until('document.querySelector(".when").textContent.startsWith("Yesterday, ")');

  await main.click('[data-tab=portrait]');
  await main.until('document.querySelectorAll(".gauge").length === 4');
});
