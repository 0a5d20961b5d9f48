import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { sampleAccount } from '../service/data/samples';

const EMAIL = 'ada@example.org';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('makes the first card from a few answers, sets and describes it by the keyboard alone, and learns from a blind pick', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input } = desktop;
  await murvo.start();
  await murvo.signUp(EMAIL);
  const account = sampleAccount(service.accounts, EMAIL);
  account.card = null;
  const focused = (selector: string) => main.until(`document.activeElement.matches(${JSON.stringify(selector)})`);
  const toast = (text: string) =>
    main.until(`document.querySelector("#toast-t")?.textContent === ${JSON.stringify(text)}`);
  const press = async (...keys: string[]) => {
    for (const key of keys) await input.press(key);
  };

  await main.click('[data-s=voice]');
  service.control.script({ path: '/v1/persona/quiz', method: 'POST', status: 503 });
  for (let number = 1; number <= 5; number++) {
    await main.until(`document.querySelectorAll('.asked .is-lit').length === ${number}`);
    await main.click('.replies button');
  }
  await toast("Couldn't save the answer");
  await main.click('.replies button');
  await until('the card', () => account.card !== null);

  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  await main.evaluate('document.querySelector("#card-edit").focus()');
  await press('Return');
  await main.evaluate('document.querySelector("[data-axis=humor]").focus()');
  await press('End', 'Left', 'Tab', 'Home', 'Tab');
  await focused('#card-edit');
  service.control.script({ path: '/v1/persona', method: 'PUT', delayMs: 800 });
  await press('Return');
  // Written while the card is on its way.
  await main.evaluate('document.querySelector("#self-edit").focus()');
  await press('Return');
  await focused('#self-in');
  await input.type('Short and frindly');
  await press('Left', 'Left', 'Left', 'Left');
  await toast('Saved — Murvo writes like this');
  await input.type('e');
  await press('End', 'Tab', 'Tab', 'Return');
  await focused('#self-edit');
  expect(account.card).toMatchObject({ axes: { humor: 4, verbosity: 1 }, self_description: 'Short and friendly' });

  await main.click('[data-s=home]');
  await main.click('[data-s=voice]');
  await main.click('[data-side=a]');
  await main.until('/Your card was picked [01] of 1 times/.test(document.querySelector(".blind .ss").textContent)');
  await main.click('.scale button');
  await until('the answer', () => service.control.find('/v1/traits/answers').length === 1);
});
