/*
 * Holds a conversation with the support through the window's own field, file dialog and buttons,
 * while the service is scripted or changed behind it. The number of `.msg` elements marks the
 * progress: 2 after the first message, 3 after the picture and 4 after the answer.
 */
import { copyFileSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

const EMAIL = 'ada@example.org';
const PICTURE = 'app/assets/icon_256.png';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test('talks with the support: a message that is refused at first, a picture, and an answer while nobody looks', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { input, session } = desktop;
  await murvo.start();
  await murvo.signUp(EMAIL);
  const messages = (count: number) => main.until(`document.querySelectorAll('.msg').length === ${count}`);
  const draft = 'document.querySelector("#support-input").value';

  await main.evaluate('U2.show("support")');
  await main.until('document.querySelector("#support-empty")');
  // Return is pressed only once below, so after this refusal the program has to send the message
  // again by itself.
  service.control.script({ path: '/v1/support/messages', method: 'POST', status: 503, delayMs: 800 });
  await main.fill('#support-input', 'First line');
  // With Shift, Return breaks the line; alone, further down, it sends.
  await input.press('shift', 'Return');
  await input.type('second line\nand more');
  // The doubled backslash hands the page an escape. A real line break inside its quotes would be a
  // syntax error.
  await main.until(`${draft} === 'First line\\nsecond line\\nand more'`);
  await input.press('Return');
  // The service's own word follows the first message.
  await messages(2);
  expect(await main.evaluate(draft)).toBe('');

  copyFileSync(PICTURE, path.join(session.home, 'screen.png'));
  await input.type('Look');
  await main.click('#support-attach');
  // The main window is called just "Murvo", so the dash in the pattern keeps it from being taken
  // for the dialog.
  await input.focusWindow(await input.findWindow('name', '^(Open|Murvo — )'));
  await input.press('ctrl', 'a');
  await input.type(`${path.join(session.home, 'screen.png')}\n`);
  await messages(3);
  // The width stays 0 until the picture has loaded, so this asks for more than the element.
  await main.until('document.querySelector(".att img").naturalWidth > 0');
  await main.click('.att');
  await main.until('document.querySelector("#support-viewer img")');
  await input.press('Escape');
  await main.until('!document.querySelector("#support-viewer img")');

  await main.click('.wbtns button:last-child');
  // The count of requests is taken only once the window is off the screen, or a last look could
  // still add to it.
  await main.until('!U2.engine.activity.windowOnScreen()');
  const read = service.control.find('/v1/support/messages', 'GET').length;
  const created_at = new Date().toISOString();
  const answer = { id: 'answer', sender: 'support', is_bot: false, text: 'It is mended.', created_at } as const;
  service.accounts.byEmail(EMAIL)?.support.push(answer);
  // Longer than the chat waits between two looks while somebody sees it.
  await new Promise((resolve) => setTimeout(resolve, 5000));
  expect(service.control.find('/v1/support/messages', 'GET')).toHaveLength(read);
  // Starting again brings the window back, and with it the chat's next look.
  await murvo.startAgain();
  await messages(4);
  // Scroll positions can be fractions while the heights are rounded, so less than 2 pixels counts
  // as the end.
  await until('the end of the thread', () =>
    main.evaluate(`(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight < 2)(
      document.querySelector('#support-thread'))`),
  );
});
