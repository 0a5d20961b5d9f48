/*
 * Opens the statistics of a signed-in person with sample data and goes from a failed load through
 * a retry to the calendar and the portrait. A second test keeps changing the marks of waiting, to
 * see whether the page survives it.
 */
import { expect } from 'vitest';
import { test } from './signed-in';

test('counts what was dictated, walks through the calendar, and reads again what did not load', async ({
  service,
  signedIn,
}) => {
  const { account, main, input, focus, shows, reads } = signedIn;

  // Set before the click so that the screen's first request meets the failure. The button in
  // `.is-lost` then asks again and gets the real numbers.
  service.control.script({ path: '/v1/insights', status: 500, delayMs: 300 });
  await main.click('[data-s=stats]');
  await main.click('.is-lost .btn');
  await reads('.records .figures b', String(account.history.length));
  await reads('.done .cap', 'What Murvo did this week');

  await focus('[data-unit=day]');
  await input.press('Return');
  await main.until('document.querySelector(".when").textContent.startsWith("Today, ")');
  expect(await main.evaluate('document.querySelectorAll(".chart li").length')).toBe(6);
  // Over "Week" and "Month".
  for (const key of ['Tab', 'Tab', 'Tab', 'Return']) await input.press(key);
  await main.until('document.querySelector(".when").textContent.startsWith("Yesterday, ")');

  await main.click('[data-tab=portrait]');
  await shows('.gauge', 4);
});

test('lives through marks of waiting that come and go', async ({ signedIn }) => {
  const { main } = signedIn;
  await main.click('[data-s=stats]');
  // An animation that was paused and lost its "::before" ended the page's process within seconds.
  const marks = `(async () => {
    const wait = (most) => new Promise((resolve) => setTimeout(resolve, Math.random() * most));
    for (let count = 0; count < 60; count++) {
      const mark = document.querySelector('.screen.is-on').appendChild(document.createElement('div'));
      for (const state of ['is-busy', 'is-lost', 'is-busy']) {
        mark.className = 'empty ' + state;
        await wait(80);
      }
      mark.remove();
    }
    return 'alive';
  })()`;
  // The answer comes only if the page outlives all 60 marks. Three waits of 40 ms on average make
  // about 7 seconds.
  expect(await main.evaluate(marks)).toBe('alive');
});
