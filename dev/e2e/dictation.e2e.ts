import { expect } from 'vitest';
import type { Murvo } from '../desktop/murvo';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { SPEECH } from '../service/testing';

const bothControls = ['37', '105'];

async function signedIn(murvo: Murvo): Promise<void> {
  await murvo.start();
  await murvo.signUp();
}

test('writes what is said while both Control keys are held where the cursor is', async ({ desktop, murvo }) => {
  await signedIn(murvo);
  const editor = await desktop.openEditor();
  await editor.focus();
  await desktop.input.hold(...bothControls);
  await murvo.waitForLog(/microphone live/);
  await desktop.sound.speak(SPEECH);
  await desktop.input.release(...bothControls);
  await until('the text in the editor', async () => (await editor.text()) !== '');
  // Through microphone and compression the recogniser may take "meters" for another word.
  expect(await editor.text()).toMatch(/^Go forward ten \w+\.$/);
});
