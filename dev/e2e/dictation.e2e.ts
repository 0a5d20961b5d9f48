import { expect } from 'vitest';
import { dictate } from '../desktop/dictate';
import type { Murvo } from '../desktop/murvo';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { toldEar } from '../service/told-ear';

async function signedIn(murvo: Murvo): Promise<void> {
  await murvo.start();
  await murvo.signUp();
}

test('writes what is said while both Control keys are held where the cursor is', async ({ desktop, murvo }) => {
  await signedIn(murvo);
  const speak = () => dictate(desktop, murvo, () => desktop.sound.speak(SPEECH));
  const copied = () => desktop.session.run('xclip', ['-selection', 'clipboard', '-o']);
  desktop.session.start('copy', 'xclip', ['-selection', 'clipboard', '-quiet'], { input: 'mine' });
  await until('the copy', async () => (await copied()) === 'mine');

  for (const open of [desktop.openEditor, desktop.openTerminal]) {
    const program = await open();
    await program.focus();
    await speak();
    await until('the text', program.text);
    await until('the person’s own copy', async () => (await copied()) === 'mine');
    // Through microphone and compression the recogniser may take "meters" for another word.
    expect(await program.text()).toMatch(/^Go forward ten \w+\.$/);
    expect(await desktop.input.focusedWindow()).toBe(program.window);
  }
});

/** Everything that the pill shows from now on, each state once for as long as it stands. */
async function watchPill(murvo: Murvo) {
  await murvo.pill.evaluate(`{
    shown = [];
    clearInterval(globalThis.watch);
    watch = setInterval(() => shown.at(-1) !== __pill.state() && shown.push(__pill.state()), 5);
  }`);
  return () => murvo.pill.evaluate('shown');
}

const answers = new Map<string, () => void>();
const told = { text: '', isLate: false };
const lateEar = toldEar(async () => {
  const { text, isLate } = told;
  if (isLate) await new Promise<void>((answer) => answers.set(text, answer));
  return text;
});

test.describe('an answer that comes late', () => {
  test.override({ serviceOptions: { ear: lateEar } });

  test('is written all the same, and leaves the pill to the newer dictation', async ({ desktop, murvo }) => {
    await signedIn(murvo);
    const editor = await desktop.openEditor();
    await editor.focus();
    const say = async (text: string, isLate: boolean) => {
      Object.assign(told, { text, isLate });
      await dictate(desktop, murvo);
    };
    const holds = (text: string) => until(`“${text}” in the editor`, async () => (await editor.text()) === text);

    await say('one', true);
    await until('the first', () => answers.has('one'));
    const shown = await watchPill(murvo);
    await say('two', false);
    await holds('Two.');
    answers.get('one')?.();
    await holds('Two.One.');
    expect(await shown()).toEqual(['write', 'listen', 'write', 'done']);
  });
});
