import { expect } from 'vitest';
import { until } from '../desktop/until';
import { test } from './signed-in';

test('makes the first card from a few answers, sets and describes it by the keyboard alone, and learns from a blind pick', async ({
  service,
  signedIn,
}) => {
  const { account, main, input, press, focus, focused, toast } = signedIn;
  account.card = null;

  await main.click('[data-s=voice]');
  service.control.script({ path: '/v1/persona/quiz', method: 'POST', status: 503 });
  for (let number = 1; number <= 5; number++) {
    await main.until(`document.querySelectorAll('.asked .is-lit').length === ${number}`);
    await main.click('.replies button');
  }
  await toast("Couldn't save the answer");
  await main.click('.replies button');
  await until('the card', () => account.card !== null);

  await focus('#card-edit');
  await press('Return');
  await focus('[data-axis=humor]');
  await press('End', 'Left', 'Tab', 'Home', 'Tab');
  await focused('#card-edit');
  service.control.script({ path: '/v1/persona', method: 'PUT', delayMs: 800 });
  await press('Return');
  // Written while the card is on its way.
  await focus('#self-edit');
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
  await main.until('/Your card was picked [01] of 1 time[.]/.test(document.querySelector(".blind .ss").textContent)');
  await main.click('.scale button');
  await until('the answer', () => service.control.find('/v1/traits/answers').length === 1);
});
