import { expect, it, vi } from 'vitest';
import { createVoter, type Vote, type VoterPorts } from './voting';

const start = (ports: Partial<VoterPorts> = {}) =>
  createVoter({ target: 'ru-RU', known: [], last: '', inLetters: () => 1, log() {}, ...ports });

let id = 0;
const line = (lang: string, seconds: number, more: Partial<Vote> = {}): Vote => ({
  id: ++id,
  lang,
  seconds,
  text: 'two words',
  ...more,
});
const stretch = (lang: string) => line(lang, 12, { id: null, long: true, text: 'and now three words' });

it.each<[what: string, hearings: Vote[], settled: string, ports?: Partial<VoterPorts>]>([
  ['two short lines are not enough', [line('de', 2), line('de-AT', 2)], ''],
  ['a third one is', [line('de', 2), line('de', 2), line('DE', 2)], 'de'],
  ['two long lines are', [line('de', 4), line('de', 9)], 'de'],
  ['a language that the person uses needs less', [line('hy', 2), line('hy', 2)], 'hy', { known: ['auto', 'hye'] }],
  ['one line in the language of the last call is enough', [line('de', 4)], 'de', { last: 'de' }],
  ['so is a stretch in it', [stretch('de')], 'de', { last: 'de' }],
  ['but no stretch in another', [stretch('de'), stretch('de')], ''],
  ['nobody wins by as many lines', [line('fr', 1.3), line('fr', 1.3), line('de', 4), line('de', 4)], ''],
  ['nor by a small lead', [stretch('fr'), line('fr', 2), line('de', 4), line('de', 4)], ''],
  ['the person’s own language never votes', [line('ru', 9), line('ru', 9), stretch('ru')], ''],
  ['nor does a single word', [line('de', 4, { text: 'ja' }), line('de', 4)], ''],
  ['nor a moment', [line('de', 1.1), line('de', 1.1), line('de', 4)], ''],
  ['nor one in other letters', [line('de', 4), line('de', 4)], '', { inLetters: () => 0.5 }],
  ['four signs without spaces are two words', [line('zh', 4, { text: '今天很好' }), line('zh', 4)], 'zh'],
  [
    'a line votes only with its last hearing',
    [line('de', 4, { id: 'a' }), line('fr', 4, { id: 'a' }), line('de', 4)],
    '',
  ],
  ['and may lose its vote', [line('de', 4, { id: 'b' }), line('ru', 4, { id: 'b' }), line('de', 4)], ''],
])('settles the language of a call: %s', (_, hearings, settled, ports) => {
  const voter = start(ports);
  for (const hearing of hearings) voter.vote(hearing);
  expect(voter.settled()).toBe(settled);
});

it('lets nothing change a settled call', () => {
  const log = vi.fn();
  const voter = start({ log, last: 'fr' });
  expect(voter.vote(line('fr', 1.25))).toEqual({ settled: 'fr', lang: 'fr', counted: true, score: 2 });
  expect(voter.vote(line('de', 9))).toEqual({ settled: 'fr', lang: 'de', counted: false, score: 0 });
  expect(['fr-CA', 'ru', 'de'].map(voter.trusted)).toEqual([true, true, false]);
  expect(log).toHaveBeenCalledExactlyOnceWith('calls auto: the call is in «fr» (fr 2.0/1)');
});

it('keeps few lines from the voice, and only in a language that nothing speaks for', () => {
  const voter = start({ known: ['en'] });
  expect(voter.mayVoice('ru', 0)).toBe(true);
  expect([1, 1, 2].map((asked) => voter.mayVoice('de', asked))).toEqual([false, false, false]);
  voter.vote(line('en', 2));
  expect(voter.mayVoice('en', 3)).toBe(true);
  voter.vote(line('de', 2));
  expect(voter.mayVoice('de', 4)).toBe(false);
  expect([5, 1].map((asked) => voter.mayVoice('fr', asked))).toEqual([true, true]);
});
