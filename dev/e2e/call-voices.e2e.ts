/*
 * Takes one call through its spoken sides: first the translation is read aloud over the quieter
 * call, then the person's reply goes into the call translated, and at last the sound devices must
 * come back, once after a kill and once after signing out. What happens in the sound server is
 * read from the listings of pactl, what the program does from its log. Settings are changed
 * between the steps while the program runs.
 */
import { expect } from 'vitest';
import { BOTH_CONTROLS } from '../desktop/dictate';
import { SPEECH } from '../desktop/sound';
import { test as plain } from '../desktop/testing';
import { until } from '../desktop/until';
import { toldEar } from '../service/told-ear';

const test = plain
  .override('serviceOptions', { ear: toldEar(() => 'go forward ten meters') })
  .override('settings', { welcomed: true, callsCloud: true, callsFrom: 'en', callsTo: 'de', callsOwnVoice: 0 });

/** Seconds in which something was to be heard. */
function loudSeconds(samples: Int16Array): number {
  // Counts in windows of 1600 samples, a tenth of a second at 16 kHz. One sample beyond 1000 makes
  // the whole window loud, and a shorter rest at the end is dropped: 24,000 samples with a peak in
  // each window give 15 windows, 1.5 seconds.
  let loud = 0;
  for (let at = 0; at + 1600 <= samples.length; at += 1600) {
    if (samples.subarray(at, at + 1600).some((sample) => Math.abs(sample) > 1000)) loud += 0.1;
  }
  return loud;
}

test('reads a call aloud, answers it with the key held, and gives the sound back even when it is killed', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main } = murvo;
  const { session, sound, input } = desktop;
  const pactl = (...parameters: string[]) => session.run('pactl', parameters);
  const stream = async (name: string) =>
    (await pactl('list', 'sink-inputs')).split('Sink Input').find((listed) => listed.includes(name));
  const devices = async () => `${await pactl('get-default-sink')}${await pactl('get-default-source')}`;
  const before = 'speakers\nmicrophone-1\n';
  await murvo.start();
  await murvo.signUp();
  const save = (settings: object) => main.evaluate(`murvo.saveSettings(${JSON.stringify(settings)})`);

  await save({ callsDub: true, callsDuck: 0.12 });
  await main.evaluate('murvo.callsStart()');
  await murvo.waitForLog('calls: listening through parec (murvo_call.monitor)');
  await sound.play(SPEECH);
  await murvo.waitForLog(/calls: read aloud - /);
  expect(await pactl('list', 'sink-inputs')).toMatch(/Murvo: the translation read aloud/);
  // PulseAudio's percentages follow a cubic scale: the callsDuck of 0.12 is a factor for the
  // loudness, and its cube root is 0.493, shown as 49%.
  expect(await stream('Murvo-call')).toMatch(/ 49% /);

  await save({ callsDub: false, callsTo: 'en', callsReply: true, callsReplyTo: 'de' });
  await murvo.waitForLog('calls: the reply is on - the Murvo key translates into the call');
  const meeting = sound.listen();
  await input.hold(...BOTH_CONTROLS);
  await murvo.waitForLog('calls: the reply - listening to the person');
  // The listing may not have this stream yet; then the answer is undefined and the question is
  // asked again.
  await until('their silence in the call', async () => (await stream('Murvo-mic-through'))?.includes('Mute: yes'));
  await sound.speak(SPEECH);
  // The connection is lost for a moment.
  service.control.script({ path: '/v1/calls/cloud/piece', cut: 'before' });
  await input.release(...BOTH_CONTROLS);
  await murvo.waitForLog(/calls: the reply - en → de: heard/);
  await murvo.pill.until('document.body.innerText.includes("→ Geh vorwärts zehn Meter.")');
  await until('the end of the reply', async () => !(await pactl('list', 'sink-inputs')).includes('Murvo: the reply'));
  // Of the person themselves nothing, as they wish.
  expect(loudSeconds(await meeting.stop())).toBeCloseTo(1.5, 0);

  await murvo.kill();
  // A killed program leaves its devices in place. This makes sure that there is something to tidy
  // up, so that the check after the next start proves that the start did it.
  expect(await devices()).not.toBe(before);
  await murvo.start();
  const isClean = async () => !(await pactl('list', 'short', 'modules')).includes('murvo_');
  const isAsBefore = async () => (await isClean()) && (await devices()) === before;
  await until('the person’s own devices', isAsBefore, { within: 5000 });

  await save({ callsDub: true, callsTo: 'de', callsReply: false });
  await main.evaluate('murvo.callsStart()');
  // Without this wait the last check could pass at once, before the call had changed any device.
  await until('the call’s own way', async () => !(await isAsBefore()));
  // Only the service has a voice here.
  await main.evaluate('void murvo.logout()');
  await until('the way without it', isAsBefore);
}, 120_000);
