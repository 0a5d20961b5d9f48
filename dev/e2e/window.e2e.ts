import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { SPEECH } from '../service/testing';

const bothControls = ['37', '105'];

test.override({ settings: { welcomed: true } });

test('signs a new person up and keeps in the window what is said to it', async ({ desktop, murvo }) => {
  const { main } = murvo;
  await murvo.start();
  await main.until('document.querySelector("form")');
  await main.click('form .link');
  await main.fill('input[type=email]', 'ada@example.org');
  await main.fill('input[type=password]', 'correct horse');
  await desktop.input.press('Return');
  await main.until('!document.querySelector("form")');

  await desktop.input.hold(...bothControls);
  await murvo.waitForLog(/microphone live/);
  await desktop.sound.speak(SPEECH);
  await desktop.input.release(...bothControls);
  await main.until('document.querySelector(".last-text p")');
  expect(await main.evaluate('document.querySelector(".last-text p").textContent')).toMatch(/^Go forward .+\.$/);
  // The service compares the streamed pieces with the whole recording's checksum.
  await murvo.waitForLog(/live take used: \d+ pieces/);
});
