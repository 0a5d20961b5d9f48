import { expect } from 'vitest';
import type { Desktop } from '../desktop/desktop';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

/** The resting pill, at the bottom of a screen of 1600 x 1000. */
const PILL = { x: 800, y: 968 };
const WHITE = '#ffffff';

/** An editor with nothing but white paper round the pill. */
async function openEditorBeneath(desktop: Desktop) {
  const editor = await desktop.openEditor();
  await desktop.session.run('xdotool', ['windowsize', editor.window, '1000', '390']);
  await desktop.session.run('xdotool', ['windowmove', editor.window, '300', '600']);
  await editor.focus();
  return editor;
}

test('rests at the bottom of the screen and is in nobody’s way', async ({ desktop, murvo }) => {
  const { input } = desktop;
  await murvo.start();
  const window = await input.findWindow('name', '^Murvo$');
  await murvo.main.until('murvo.getState().then(({ reachable }) => reachable)');
  expect(await murvo.main.evaluate('murvo.signup("ada@example.org", "correct horse")')).toMatchObject({ ok: true });
  const editor = await openEditorBeneath(desktop);
  const colour = () => desktop.picture().colourAt(PILL.x, PILL.y);
  await until('the pill', () => colour() !== WHITE);

  // The person's own window shows what the pill would show.
  await input.focusWindow(window);
  await until('the pill to step aside', () => colour() === WHITE);

  // Inside the pill's window, beside the pill.
  await input.click(PILL.x + 150, PILL.y);
  await until('the editor to have the focus', async () => (await input.focusedWindow()) === editor.window);
  await until('the pill', () => colour() !== WHITE);

  await input.click(PILL.x, PILL.y);
  await input.type('still here');
  await until('the text in the editor', async () => (await editor.text()) === 'still here');
});
