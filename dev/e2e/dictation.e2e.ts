import { expect } from 'vitest';
import { copied, copy } from '../desktop/clipboard';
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
  await copy(desktop.session, 'mine');

  for (const open of [desktop.openEditor, desktop.openTerminal]) {
    const program = await open();
    await program.focus();
    await speak();
    await until('the text', program.text);
    await until('the person’s own copy', async () => (await copied(desktop.session)) === 'mine');
    // Through microphone and compression the recogniser may take "meters" for another word.
    expect(await program.text()).toMatch(/^Go forward ten \w+\.$/);
    expect(await desktop.input.focusedWindow()).toBe(program.window);
  }
});

function signal() {
  let give = () => {};
  const given = new Promise<void>((resolve) => {
    give = resolve;
  });
  return { given, give: () => give() };
}

/** Everything that the pill shows from now on, each state once for as long as it stands. */
async function watchPill(murvo: Murvo) {
  await murvo.pill.evaluate(`{
    shown = [];
    clearInterval(globalThis.watch);
    watch = setInterval(() => shown.at(-1) !== __pill.state() && shown.push(__pill.state()), 5);
  }`);
  return () => murvo.pill.evaluate('shown');
}

/** What the service hears, one dictation after the other, and what it waits for before it answers. */
let said: { text: string; answer?: Promise<void> }[] = [];

test.describe('an answer that comes late', () => {
  const ear = toldEar(async () => {
    const { text = '', answer } = said.shift() ?? {};
    await answer;
    return text;
  });
  test.override({ serviceOptions: { ear } });

  test('is written once the keys are up, and leaves the pill to newer dictations', async ({ desktop, murvo }) => {
    await signedIn(murvo);
    const editor = await desktop.openEditor();
    await editor.focus();
    const holds = (text: string) => until(`“${text}” in the editor`, async () => (await editor.text()) === text);
    const [first, third] = [signal(), signal()];
    said = [{ text: 'one', answer: first.given }, { text: 'two' }, { text: 'three', answer: third.given }];

    await dictate(desktop, murvo);
    await murvo.pill.until('__pill.state() === "write"');
    const shown = await watchPill(murvo);
    await dictate(desktop, murvo);
    await holds('Two.');

    await dictate(desktop, murvo, async () => {
      first.give();
      await until('the first answer', () => murvo.timesLogged('live take used') === 2);
      await desktop.sound.sayWord();
      expect(await editor.text()).toBe('Two.');
    });
    await holds('Two. One.');
    await murvo.waitForLog('stale dictation response');
    expect(await shown()).toEqual(['write', 'listen', 'write', 'done', 'listen', 'write']);
    third.give();
    await holds('Two. One. Three.');
    said = [{ text: 'four' }];
    await desktop.input.press('minus');
    await dictate(desktop, murvo);
    await holds('Two. One. Three.-Four.');
  });

  test('is left on the clipboard while Murvo’s own window is in front, where no field takes it', async ({
    desktop,
    murvo,
  }) => {
    await signedIn(murvo);
    const editor = await desktop.openEditor();
    await editor.focus();
    const answer = signal();
    said = [{ text: 'one', answer: answer.given }];
    await dictate(desktop, murvo);
    await murvo.pill.until('__pill.state() === "write"');
    await desktop.input.focusWindow(await desktop.input.findWindow('name', '^Murvo$'));
    answer.give();
    await murvo.pill.until('__pill.state() === "copied"');
    expect([await copied(desktop.session), await editor.text()]).toEqual(['One.', '']);
  });
});
