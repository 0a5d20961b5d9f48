import { expect } from 'vitest';
import type { Desktop } from '../desktop/desktop';
import { BOTH_CONTROLS, dictate } from '../desktop/dictate';
import type { Murvo } from '../desktop/murvo';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

async function ready(desktop: Desktop, murvo: Murvo) {
  await murvo.start();
  await murvo.signUp();
  const editor = await desktop.openEditor();
  await editor.focus();
  return editor;
}

const pillRests = (murvo: Murvo) => murvo.pill.until('__pill.state() === "idle"');

test('a microphone that is pulled out keeps what was said, and another takes its place', async ({ desktop, murvo }) => {
  const { sound } = desktop;
  const editor = await ready(desktop, murvo);
  // Too short to hold a word.
  await desktop.input.press(...BOTH_CONTROLS);
  await murvo.waitForLog('recording too short');

  await dictate(desktop, murvo, async () => {
    await sound.speak(SPEECH);
    await sound.unplug();
  });
  await until('what was said', async () => /^Go forward ten \w+\.$/.test(await editor.text()));
  await pillRests(murvo);

  await sound.plugIn();
  await dictate(desktop, murvo, () => sound.speak(SPEECH));
  await until('the next text', async () => /^Go forward ten \w+\. Go forward ten \w+\.$/.test(await editor.text()));
});

/** The one that gets busy when the page does. */
async function processOfPage(murvo: Murvo): Promise<number> {
  const before = new Map(murvo.processes().map(({ id, processorTime }) => [id, processorTime]));
  await murvo.main.evaluate('for (const end = performance.now() + 300; performance.now() < end; );');
  const worked = ({ id, processorTime }: { id: number; processorTime: number }) =>
    processorTime - (before.get(id) ?? 0);
  const [busiest] = murvo.processes().sort((one, other) => worked(other) - worked(one));
  return busiest?.id ?? 0;
}

test('a page that dies while it records is replaced for the next dictation, and what it had heard is not lost', async ({
  desktop,
  murvo,
  service,
}) => {
  const editor = await ready(desktop, murvo);
  const page = await processOfPage(murvo);
  await dictate(desktop, murvo, async () => {
    await desktop.sound.speak(SPEECH);
    process.kill(page, 'SIGKILL');
    await murvo.waitForLog('renderer died: killed');
    await pillRests(murvo);
  });
  const journal = () => service.accounts.byEmail('ada@example.org')?.history ?? [];
  // A busy page may not have got to the last word.
  await until('it in the journal', () => /^Go forward /.test(journal()[0]?.final_text ?? ''), { within: 20_000 });
  expect(await editor.text()).toBe('');
  await dictate(desktop, murvo, () => desktop.sound.speak(SPEECH));
  await until('the text', async () => /^Go forward ten \w+\.$/.test(await editor.text()));
  await pillRests(murvo);
  expect(journal()).toHaveLength(2);
});
