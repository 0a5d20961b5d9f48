import { expect } from 'vitest';
import { pause } from '../../app/core/pause';
import type { PasteTarget } from '../../app/shared/records';
import { copied, copy } from '../desktop/clipboard';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

test('a text of the window goes where the person was, or into a window of their choice', async ({ desktop, murvo }) => {
  await murvo.start();
  const [terminal, editor] = [await desktop.openTerminal(), await desktop.openEditor()];
  const murvosWindow = await desktop.input.findWindow('name', '^Murvo$');
  await editor.focus();
  await desktop.input.focusWindow(murvosWindow);
  expect(await murvo.main.evaluate('murvo.insertText("Привет, мир")')).toEqual({ ok: true });
  await until('the text in the editor', async () => (await editor.text()) === 'Привет, мир');

  const { windows } = (await murvo.main.evaluate('murvo.listWindows()')) as { windows: PasteTarget[] };
  expect(windows.map(({ app }) => app).sort()).toEqual(['Mousepad', 'Terminal']);
  await copy(desktop.session, 'selected', 'primary');
  const { wid } = windows.find(({ app }) => app === 'Terminal') ?? {};
  const program = Number(await desktop.session.run('xdotool', ['getwindowpid', terminal.window]));
  process.kill(program, 'SIGSTOP');
  expect(await murvo.main.evaluate(`murvo.insertInto(${JSON.stringify(wid)}, "over here")`)).toMatchObject({
    ok: true,
    app: 'Terminal',
  });
  await copy(desktop.session, 'copied meanwhile');
  await pause(2000);
  process.kill(program, 'SIGCONT');
  await until('the text in the terminal', async () => (await terminal.text()) === 'over here');
  await until('what was selected', async () => (await copied(desktop.session, 'primary')) === 'selected');
});
