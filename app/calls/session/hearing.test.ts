import { expect, it } from 'vitest';
import type { Recognition } from '../../models';
import type { HeardLine } from '../../shared/calls';
import type { PieceLine } from '../hearing/sentences';
import { createHearing, type HearingPorts } from './hearing';
import type { CallRun } from './run';
import { modelsOf } from './testing';

interface Ear {
  tier: string;
  language: string;
}

/** A call with the fast model and one for all languages, which names them as the test says. */
function start(given: Partial<HearingPorts> = {}, piece?: (id: number) => Promise<Partial<PieceLine<unknown>>>) {
  const heard: string[] = [];
  const logged: string[] = [];
  const lines: HeardLine[] = [];
  const results: CallRun['results'] = new Map();
  const call = { seconds: 0, lang: 'en', text: 'Words.', cloudLang: '' };
  const hear = async (_: Float32Array, { tier, language }: Recognition | Ear) => {
    heard.push(`${tier} ${language}`.trim());
    return { text: call.text, lang: call.lang };
  };
  const { models } = modelsOf({
    ...{ installed: ['fast', 'exact'], loadedTier: null, freeVram: null, hear },
    translate: async () => null,
  });
  const lane = (samples: Float32Array) => models.ear().recognize(samples, { tier: 'fast', language: '', prompt: '' });
  const run = {
    ...{ results, lineOut: (line: HeardLine) => lines.push(line), language: { heard() {} } },
    capture: { state: () => ({ seconds: call.seconds }) },
    cloud: {
      isAlone: () => false,
      lastLang: () => call.cloudLang,
      piece: async ({ id, ...place }: { id: number }) => {
        const line = { id, ids: [id], text: '', translation: '', lang: 'de', ms: 5, joins: 0, own: true };
        return { ...line, ...place, ...(await piece?.(id)) };
      },
    },
  };
  const hearing = createHearing({
    models,
    logger: { info: (line: unknown) => logged.push(String(line)), warn() {}, error() {} },
    callsFrom: () => 'auto',
    pushState() {},
    callsTier: () => 'fast',
    callsWhisperTier: () => 'exact',
    laneRecognize: lane,
    promptFor: () => '',
    cloud: { cloudActive: () => piece !== undefined },
    run: () => run as unknown as CallRun,
    startTier: 'fast',
    ...given,
  });
  let id = 0;
  return {
    ...{ ...hearing, heard, logged, lines, results, call },
    /** One piece after another, each heard in this language. */
    async say(lang: string, seconds = 2, kind: 'final' | 'draft' = 'final') {
      call.lang = lang;
      id += 1;
      const samples = new Float32Array(seconds * 16_000);
      return hearing.recognize(samples, { id, at: id, end: id + seconds, cont: false, kind });
    },
  };
}

it('hands an open call to the fast model once it knows the language', async () => {
  const { say, heard } = start();
  await say('en', 1);
  await say('en');
  await say('de-AT');
  await say('en');
  expect(heard).toEqual(['exact auto', 'exact auto', 'exact auto', 'fast']);
});

it('stays with the other one in a language that the fast model does not know', async () => {
  const { say, heard, earSwitch, call, logged } = start();
  call.text = '以下是普通话的句子，使用简体中文。';
  await say('zh');
  call.text = '你好。';
  await say('zh');
  await say('zh');
  expect([earSwitch(), ...heard]).toEqual(['zh', 'exact auto', 'exact auto', 'exact zh']);
  expect(logged).toEqual(['calls: the call is in «zh» - Parakeet does not know it, Whisper hears it']);
});

it('follows a call that goes on in another language', async () => {
  const { say, heard, earSwitch, call, logged } = start();
  await say('en');
  await say('en');
  call.seconds = 15;
  await say('zh', 1);
  expect(heard.at(-1)).toBe('fast');
  await say('zh');
  // One vote is a mistake of the model's more often than not.
  await say('en');
  expect(heard.slice(-2)).toEqual(['exact auto', 'exact auto']);
  await say('en');
  expect([heard.at(-1), earSwitch()]).toEqual(['fast', '']);
  call.seconds = 30;
  await say('zh');
  await say('zh');
  expect(earSwitch()).toBe('zh');
  call.seconds = 45;
  await say('en');
  await say('en');
  await say('en');
  expect([heard.at(-1), earSwitch()]).toEqual(['fast', '']);
  expect(logged).toEqual([
    "calls: the call went from «Parakeet's» to «zh» - Whisper hears it",
    'calls: the call went from «zh» to «en» - Parakeet hears it',
  ]);
});

it.each<[why: string, given: Partial<HearingPorts>, ear: string]>([
  ['a language that only the other model knows', { callsFrom: () => 'ja' }, 'exact ja'],
  ['one that the fast model knows', { callsFrom: () => 'de' }, 'fast'],
  ['no room for the other model', { callsWhisperTier: () => '' }, 'fast'],
  ['the other model chosen by the person', { callsTier: () => 'max', callsFrom: () => 'de' }, 'max de'],
])('hears with the right ear: %s', async (_, given, ear) => {
  const { say, heard } = start(given);
  await say('en');
  expect(heard).toEqual([ear]);
});

it('takes what the service heard, also when it belongs to an earlier line', async () => {
  const answers = [
    { text: 'Guten Tag', translation: 'Good day' },
    { id: 1, own: false, text: 'Guten Tag, Frau Ada.', translation: 'Good day, Ada.', end: 5, joins: 1 },
  ];
  const { say, lines, results, heard, call } = start({}, async () => answers.shift() ?? {});
  expect(await say('de')).toMatchObject({ text: 'Guten Tag' });
  expect(await say('de')).toEqual({ text: '' });
  expect(lines).toEqual([{ id: 1, at: 2, end: 5, text: 'Guten Tag, Frau Ada.', draft: false, ms: 5, joined: 1 }]);
  expect([...results]).toMatchObject([[1, { translation: 'Good day, Ada.' }]]);
  expect(await say('de', 2, 'draft')).toEqual({ text: '' });
  call.cloudLang = 'de';
  expect(await say('de', 2, 'draft')).toMatchObject({ text: 'Words.' });
  expect(heard).toEqual(['fast']);
});

it('hears a piece here when the service does not', async () => {
  const { say, logged } = start({}, async () => Promise.reject(new Error('network error')));
  expect(await say('de')).toMatchObject({ text: 'Words.' });
  expect(logged).toEqual(['calls: a piece not heard in the cloud (network error) - heard here']);
});
