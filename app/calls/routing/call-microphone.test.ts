import { expect, it } from 'vitest';
import { type CallMicrophoneFacts, callMic } from './call-microphone';
import type { SoundRecord } from './devices';

const sources = ['built-in', 'webcam', 'speakers.monitor', 'murvo_mic_src'].map((name, index) => ({ index, name }));

function recording(source: string, app = 'Firefox', more: Record<string, string> = {}, client: string | null = '7') {
  const index = sources.findIndex(({ name }) => name === source);
  return { client, source: index, properties: { 'application.name': app, ...more } };
}

it.each<[why: string, recordings: SoundRecord[], facts: CallMicrophoneFacts, microphone: string]>([
  ['nobody records', [], {}, ''],
  ['a module of the server does', [recording('built-in', 'Filter', {}, null)], {}, ''],
  ['only we do', [recording('built-in', 'x', { 'media.name': 'MURVO: the reply' })], {}, ''],
  [
    'only our window does',
    [recording('built-in', 'Engine', { 'application.process.id': '42' })],
    { ownPids: new Set([42]) },
    '',
  ],
  ['an app records what the computer plays', [recording('speakers.monitor')], {}, ''],
  ['a check names just that', [recording('speakers.monitor')], { fixed: 'speakers.monitor' }, 'speakers.monitor'],
  ['a call records ours', [recording('murvo_mic_src')], { real: 'webcam' }, 'webcam'],
  ['ours has none behind it', [recording('murvo_mic_src')], {}, ''],
  ['the microphone has just gone', [recording('unplugged')], {}, ''],
  ['two do', [recording('webcam'), recording('built-in')], {}, 'webcam'],
  ['two do, one from the default', [recording('webcam'), recording('built-in')], { def: 'built-in' }, 'built-in'],
])('knows which microphone a call records: %s', (_, recordings, facts, microphone) => {
  expect(callMic(recordings, sources, facts)).toBe(microphone);
});
