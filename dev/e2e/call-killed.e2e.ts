/*
 * Follows a call from the caption on the screen to the record on the disk, kills the program in
 * the middle of it, and starts it again. The record is read while the program is dead, so it shows
 * what was saved during the call and not at its end. The sound setup is compared with a snapshot
 * from before the call.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { expect } from 'vitest';
import type { CallRecord } from '../../app/shared/calls';
import { fetchModel, useScriptedModels } from '../desktop/models';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';

test.override({ settings: { welcomed: true, uiLanguage: 'en', showOverlay: false } });

const HEARD = 'hello from the test model.';

test('hears a call on this computer, and has all of it on the disk when Murvo is killed', async ({
  desktop,
  murvo,
  service,
}) => {
  await useScriptedModels(murvo, service);
  await murvo.start();
  await murvo.signUp();
  await fetchModel(murvo);
  const { main, pill, data } = murvo;
  const ask = (...question: string[]) => desktop.session.run('pactl', question);
  /** Its devices, and who records. */
  const sound = async () => [
    await ask('get-default-sink'),
    await ask('list', 'short', 'modules'),
    (await ask('list', 'short', 'source-outputs')).split('\n').length,
  ];
  const before = await sound();
  // Registered before the call starts, so that no line is missed; the page gathers them in an
  // array that can be asked later.
  await main.evaluate('void murvo.onCallsLine((line) => { (window.lines ??= []).push(line) })');
  expect(await main.evaluate('murvo.callsStart()')).toMatchObject({ on: true, error: '' });
  await desktop.sound.play(SPEECH);
  await pill.until(`document.querySelector('#subBig').textContent === ${JSON.stringify(HEARD)}`);
  await main.until(`window.lines.some(({ draft, text }) => !draft && text === ${JSON.stringify(HEARD)})`);

  const folder = path.join(data, 'calls');
  const kept = () => readdirSync(folder).map((file) => JSON.parse(readFileSync(path.join(folder, file), 'utf8')));
  await desktop.sound.play(SPEECH);
  // As long as the folder is missing or a record can't be parsed, kept throws, which until takes
  // as "not yet". The 4 seconds are the limit for a line to reach the disk.
  await until('the second line on the disk', () => kept()[0]?.lines.length > 1, { within: 4000 });
  await murvo.kill();
  const [call] = kept() as CallRecord[];
  expect(call?.lines.map(({ text }) => text)).toEqual([HEARD, HEARD]);
  // Comes before the next start, so the devices have to return without the help of a new run.
  await until('the sound as it was', async () => isDeepStrictEqual(await sound(), before));

  await murvo.start();
  await main.until('murvo.callsHistoryList().then(({ calls }) => calls.length === 1)');
});
