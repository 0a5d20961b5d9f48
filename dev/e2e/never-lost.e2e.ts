import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect } from 'vitest';
import type { Desktop } from '../desktop/desktop';
import { dictate } from '../desktop/dictate';
import type { Murvo } from '../desktop/murvo';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { toldEar } from '../service/told-ear';

const EMAIL = 'ada@example.org';

const ready = (murvo: Murvo) => murvo.main.until('murvo.getState().then(({ state }) => state === "main")');

test('killed while a recording goes out, the program sends it after its next start, once, and has what was typed', async ({
  desktop,
  murvo,
  service,
}) => {
  await murvo.start();
  await murvo.signUp(EMAIL);

  service.control.script({ path: '/v1/dictate', hang: 'request' }, { path: '/v1/live/*', status: 409, times: 0 });
  await murvo.main.evaluate('murvo.requestToggle()');
  await murvo.waitForLog(/microphone live/);
  await murvo.main.evaluate('U2.engine.records.typed.type("half a thought")');
  await desktop.sound.speak(SPEECH);
  await murvo.main.evaluate('murvo.requestToggle()');
  const [sent] = await service.control.waitFor('/v1/dictate', { timeoutMs: 20_000 });
  // As without power: the window host has no time to tidy up either.
  await murvo.end();

  const journal = () => service.accounts.byEmail(EMAIL)?.history ?? [];
  expect(journal()).toEqual([]);
  service.control.reset();
  await murvo.start();
  await ready(murvo);
  await murvo.main.until('U2.engine.records.typed.value() === "half a thought"');
  await until('the recording in the journal', () => journal().length > 0, { within: 30_000 });
  const [again] = service.control.find('/v1/dictate');
  const sound = (request: typeof sent) => request?.parts?.find(({ name }) => name === 'audio')?.sha256;
  expect(sound(again)).toBe(sound(sent));
  await murvo.waitForLog(/got through/);
  expect(journal()).toHaveLength(1);
});

const onDisk = (murvo: Murvo) =>
  readdirSync(path.join(murvo.data, 'pending')).filter((name) => name.endsWith('.webm')).length;
const isPill = (murvo: Murvo, state: string) => murvo.pill.until(`__pill.state() === '${state}'`);

/** Somebody new, in front of an editor. */
async function begin(desktop: Desktop, murvo: Murvo) {
  await murvo.start();
  await murvo.signUp(EMAIL);
  const editor = await desktop.openEditor();
  await editor.focus();
  return (text: string) => until(`“${text}” in the editor`, async () => (await editor.text()) === text);
}

test.describe('with texts to tell apart', () => {
  let texts = 0;
  test.override({ serviceOptions: { ear: toldEar(() => `text ${++texts}`) } });
  test.beforeEach(() => {
    texts = 0;
  });

  test('whatever the service does, its recording is dealt with once and the next one works', async ({
    desktop,
    murvo,
    service,
  }) => {
    const holds = await begin(desktop, murvo);
    const end = '/v1/live/*/finish';

    // Refused for good.
    service.control.script({ path: end, status: 403, body: { detail: 'Not allowed.' } });
    await dictate(desktop, murvo);
    await isPill(murvo, 'err');
    expect(onDisk(murvo)).toBe(0);
    await isPill(murvo, 'idle');

    // Perhaps taken, so it waits for the person.
    service.control.script({ path: end, status: 500 });
    await dictate(desktop, murvo);
    await isPill(murvo, 'err');
    expect(onDisk(murvo)).toBe(1);
    await murvo.pill.click('#retryBtn');
    // Under a hand the pill would not rest.
    await desktop.input.movePointer(800, 500);
    await holds('Text 1.');

    // Never arrived.
    service.control.script({ path: end, cut: 'after' }, { path: '/v1/dictate', cut: 'before' });
    await dictate(desktop, murvo);
    await holds('Text 1. Text 2.');

    service.control.script({ path: end, hang: 'request' });
    await dictate(desktop, murvo);
    await isPill(murvo, 'write');
    await dictate(desktop, murvo);
    await holds('Text 1. Text 2. Text 3.');
    await isPill(murvo, 'idle');
    expect(onDisk(murvo)).toBe(1);
  });

  test('what is said when the session runs out is sent once the same person is back', async ({
    desktop,
    murvo,
    service,
  }) => {
    const holds = await begin(desktop, murvo);
    const journal = () => service.accounts.byEmail(EMAIL)?.history ?? [];

    // Found out by sending the recording, or while it is being spoken.
    for (const [index, findsOut] of ['null', 'murvo.refreshAccount()'].entries()) {
      await dictate(desktop, murvo, async () => {
        await desktop.sound.sayWord();
        const account = service.accounts.byEmail(EMAIL);
        if (account) service.accounts.expire(account);
        await murvo.main.evaluate(findsOut);
      });
      await murvo.main.until('murvo.getState().then(({ state }) => state === "auth")');
      await isPill(murvo, 'idle');
      expect(onDisk(murvo)).toBe(1);

      await murvo.main.evaluate(`murvo.login(${JSON.stringify(EMAIL)}, 'correct horse')`);
      await until('the recording in the journal', () => journal().length === index + 1);
      await until('an empty disk', () => onDisk(murvo) === 0);
    }
    await dictate(desktop, murvo);
    await holds('Text 3.');
    expect(journal()).toHaveLength(3);
  });
});
