import { expect } from 'vitest';
import type { CallRecord } from '../../app/shared/calls';
import { SPEECH } from '../desktop/sound';
import { test as plain } from '../desktop/testing';
import { until } from '../desktop/until';
import { toldEar } from '../service/told-ear';

/** What the service hears next in the call. */
const heard: string[] = [];
const test = plain
  .override('serviceOptions', { ear: toldEar(() => heard.shift() ?? '') })
  .override('settings', { welcomed: true, callsCloud: true, callsFrom: 'en', callsTo: 'de' });

test('subtitles a call that the service hears, and keeps it with its summary', async ({ desktop, murvo, service }) => {
  await murvo.start();
  await murvo.signUp();
  const { main, pill } = murvo;
  const listen = async () => {
    expect(await main.evaluate('murvo.callsStart()')).toMatchObject({ on: true, error: '' });
    return String(await main.evaluate('murvo.callsHistoryList().then(({ now }) => now)'));
  };
  const stop = () => main.evaluate('murvo.callsStop()');
  const read = async (id: string) =>
    (await main.evaluate(`murvo.callsHistoryRead(${JSON.stringify(id)}).then(({ call }) => call)`)) as CallRecord;
  const say = (words: string) => {
    heard.push(words);
    return desktop.sound.play(SPEECH);
  };
  const subtitle = (text: string) => pill.until(`document.body.innerText.includes(${JSON.stringify(text)})`);

  const first = await listen();
  await say('go forward ten meters');
  await subtitle('Geh vorwärts zehn Meter.');
  // The connection is lost, and then the service has too much to do.
  const piece = '/v1/calls/cloud/piece';
  service.control.script({ path: piece, cut: 'before' }, { path: piece, status: 503 });
  await say('wait here');
  await subtitle('Warte hier.');

  // What was said last is heard only when the next call has begun.
  service.control.script({ path: piece, delayMs: 2500 });
  await say('send help');
  await stop();
  const second = await listen();
  await until('the last words', async () => (await read(first)).lines.length === 3);
  expect((await read(first)).lines.map(({ trans }) => trans).at(-1)).toBe('Schick hilf.');
  expect(await pill.evaluate('document.body.innerText')).not.toContain('Schick');
  await say('come back');
  await subtitle('Komm zurück.');
  await stop();
  expect((await read(second)).lines).toMatchObject([{ text: 'Come back.' }]);

  const summary = await until('the summary', async () => (await read(first)).summary, { within: 15_000 });
  expect(summary).toMatchObject({ points: [{ text: 'Go forward ten meters.' }] });
  const asked = await main.evaluate(`murvo.callsAsk(${JSON.stringify(first)}, "How many meters?")`);
  expect(asked).toMatchObject({ ok: true, qa: { a: '“Go forward ten meters.”' } });
}, 90_000);
