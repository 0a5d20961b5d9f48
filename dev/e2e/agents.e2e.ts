/*
 * Plays one long scene with an agent that writes letters, and checks which window each letter
 * lands in: the editor in focus, the terminal after a press on insert, or a note of the program
 * itself. The spoken words come from a queue that the test fills before each recording, so the
 * sound played doesn't matter. The steps build on each other, as counts in the log and the focus
 * carry over from one to the next.
 */
import { expect } from 'vitest';
import { pause } from '../../app/core/pause';
import { dictate } from '../desktop/dictate';
import { test as plain } from '../desktop/testing';
import { until } from '../desktop/until';
import type { Ear } from '../service/hearing';

/** What the service hears next, whatever is said. */
const heard: string[] = [];
const ear: Ear = {
  // Each recording that ends takes one entry from the front of the queue; with none left it has
  // heard an empty line.
  open: () => ({ write() {}, end: async () => ({ lines: [heard.shift() ?? ''], seconds: 1 }), drop() {} }),
  warm() {},
  close() {},
};
const test = plain.override('serviceOptions', { ear }).override('settings', { welcomed: true });

test('brings an agent’s text to where the person is writing, and to nowhere else by itself', async ({
  desktop,
  murvo,
  service,
}) => {
  await murvo.start();
  await murvo.signUp();
  const [terminal, editor] = [await desktop.openTerminal(), await desktop.openEditor()];
  await editor.focus();
  const say = (words: string) => {
    heard.push(words);
    return dictate(desktop, murvo);
  };
  const press = (verb: string) => murvo.pill.click(`[data-verb="agent-${verb}"]`);
  const inEditor = (text: string) =>
    until(`“${text}” in the editor`, async () => (await editor.text()).trim() === text);
  const letter = (words: string) => `Hello,\n\n${words}\n\nBest wishes\nMurvo`;

  await say('hey Murvo, write see you tomorrow');
  await inEditor(letter('See you tomorrow.'));
  await press('undo');
  await inEditor('');

  // The name alone opens the next recording by itself.
  heard.push('Murvo', 'write good morning');
  await dictate(desktop, murvo);
  // The first request and the bare name account for two; the third is the recording that opened by
  // itself.
  await until('the next recording', () => murvo.timesLogged('microphone live') === 3);
  await desktop.sound.sayWord();
  await desktop.input.press('Return');
  await inEditor(letter('Good morning.'));
  expect(await desktop.input.focusedWindow()).toBe(editor.window);

  // The person goes on to another window while the agent writes.
  const spoken = '/v1/live/*/finish';
  // Earlier sentences have called this path too, so the wait further down is for one call more
  // than these.
  const before = service.control.find(spoken).length;
  // Holding the answer back for 1.5 seconds leaves time to focus the terminal after the request
  // has arrived and before there is a text to insert.
  service.control.script({ path: spoken, delayMs: 1500 });
  await say('Murvo, write good night');
  await service.control.waitFor(spoken, { times: before + 1 });
  await terminal.focus();
  // It does not close by itself with a text that is nowhere else.
  await murvo.pill.until(
    'document.querySelector("[data-verb=agent-insert]") && document.querySelector("#agentBar").hidden',
  );
  await press('insert');
  await until('the text in the terminal', async () => (await terminal.text()).includes('Good night.'));
  expect(await editor.text()).not.toContain('Good night.');

  // Its text waits for the person's hands, and they go there meanwhile.
  await editor.focus();
  // Taken before speaking: the log already has such lines from the earlier letters, and only a
  // higher number shows that this one has its turn.
  const inserting = murvo.timesLogged('agent card: inserting');
  await say('Murvo, write good evening');
  await desktop.input.hold('Alt_L');
  await until('the text', () => murvo.timesLogged('agent card: inserting') > inserting);
  // Alt stays down for a second with the text ready, and the focus changes before it is released.
  // The letter must then stay on the card, with its insert button, instead of going to the
  // terminal.
  await pause(1000);
  await terminal.focus();
  await desktop.input.release('Alt_L');
  await murvo.pill.until('document.querySelector("[data-verb=agent-insert]")');
  expect(await terminal.text()).not.toContain('Good evening.');

  await murvo.main.click('[data-s=notes]');
  await murvo.main.click('#nt-new');
  await murvo.main.click('.nt-body');
  await say('Murvo, write see you soon');
  await murvo.main.until(`document.querySelector('.nt-body').value === ${JSON.stringify(letter('See you soon.'))}`);
});
