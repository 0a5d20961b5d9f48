import { expect, it, vi } from 'vitest';
import type { HeardLine } from '../../shared/calls';
import { DEFAULT_SETTINGS } from '../../shared/settings';
import { createCallLanguage } from './language';
import type { CloudPiece } from './parts';
import type { CallRun } from './run';

const GERMAN = 'Wir treffen uns morgen früh';
const RUSSIAN = 'Встретимся завтра утром';

/** A call whose service hears whatever the test says, also a second time. */
function start(settings = {}) {
  const live = { ...DEFAULT_SETTINGS, uiLanguage: 'en', ...settings };
  const lines: HeardLine[] = [];
  const logged: string[] = [];
  const call = { isOn: true, isCloud: true };
  const hear = vi.fn(async (_: Float32Array, { from }: { from: string }) => ({
    ...{ text: `${from}: again`, translation: 'again', lang: from, ms: 7 },
  }));
  const piece = vi.fn(
    async (_samples: Float32Array, _from: string): Promise<CloudPiece> => ({
      ...{ text: GERMAN, lang: 'de', translation: '', ms: 1, serverMs: 1 },
    }),
  );
  const results: CallRun['results'] = new Map();
  const run = {
    ...{ isOn: () => call.isOn, results, cloud: { hear, forget() {} } },
    lineOut: (line: HeardLine) => lines.push(line),
  } as unknown as CallRun;
  const language = createCallLanguage({
    run: () => run,
    logger: { info: (line) => logged.push(String(line)), warn() {}, error() {} },
    settings: { current: () => live, saveSettings: (changes) => Object.assign(live, changes) },
    callsFrom: () => live.callsFrom,
    callsTarget: () => live.callsTo ?? 'en',
    pushState() {},
    renewPill() {},
    models: {} as never,
    replies: { callsReplyOn: () => false } as never,
    cloud: { cloudActive: () => call.isCloud, client: () => ({ piece }) } as never,
  });
  let id = 0;
  return {
    ...{ ...language, live, lines, logged, hear, piece, results, call },
    /** A finished piece, as it goes through the service. */
    async say(lang: string, text: string, seconds = 2) {
      id += 1;
      const place = { id, ids: [id], at: id * 10, end: id * 10 + seconds, joins: 0, own: true, ms: 1 };
      const answer = { text, lang, translation: 'x' };
      language.hears(id);
      const judged = language.answered(answer, seconds, id);
      language.heard({ ...place, ...answer, sound: new Float32Array(seconds * 16_000) }, seconds);
      await vi.waitFor(() => {});
      return judged;
    },
  };
}

it('settles on what the lines agree on, and hears the others again as that', async () => {
  const { say, toName, live, hear, lines, results, logged, mayVoice } = start({ favoriteLanguages: ['de'] });
  expect(toName()).toBe('auto');
  expect(await say('ru', RUSSIAN)).toBe('guessed');
  expect(mayVoice({ id: 1, lang: 'ru', guessed: true })).toBe(false);
  await say('de', GERMAN);
  await say('de', GERMAN);
  await say('de', GERMAN);
  expect([toName(), live.callsFromLast]).toEqual(['de', 'de']);
  expect(hear.mock.calls.map(([sound, options]) => [sound.length, options])).toEqual([
    [32_000, { from: 'de', to: 'en', context: [] }],
  ]);
  expect(lines).toEqual([{ id: 1, at: 10, end: 12, text: 'de: again', draft: false, ms: 7 }]);
  expect(results.get(1)).toMatchObject({ text: 'de: again', fixed: true });
  expect(logged.at(-1)).toBe("calls: the call's first 1 line(s) heard again in «de» and put right");
  expect(mayVoice({ id: 9, lang: 'ru', guessed: true })).toBe(false);
  expect(mayVoice({ id: 9, lang: 'de', guessed: true })).toBe(true);
});

it('has an answer that comes after that heard once more, unless it fits', async () => {
  const { say, answered } = start({ callsFromLast: 'de' });
  await say('de', GERMAN);
  await say('de', GERMAN);
  expect(answered({ text: RUSSIAN, lang: 'ru', translation: '' }, 2, 9)).toBe('again');
  expect(answered({ text: GERMAN, lang: 'de-AT', translation: '' }, 2, 9)).toBe('stands');
});

it('puts nothing right that was heard again meanwhile, nor in a call that is over', async () => {
  const { say, hears, hear, lines, call } = start({ favoriteLanguages: ['de'] });
  await say('ru', RUSSIAN);
  await say('ru', RUSSIAN);
  hears(1);
  hear.mockImplementationOnce(async () => {
    call.isOn = false;
    return { text: 'too late', translation: '', lang: 'de', ms: 1 };
  });
  for (let count = 0; count < 4; count++) await say('de', GERMAN, 3);
  expect([hear.mock.calls.length, lines]).toEqual([1, []]);
});

it('sends several lines as one stretch when they do not agree', async () => {
  const { say, piece, logged } = start();
  piece.mockResolvedValue({ text: 'Hm', lang: '', translation: '', ms: 1, serverMs: 1 });
  await say('en', 'This is in my own language', 10);
  for (const lang of ['fr', 'it', 'es', 'pt', 'nl', 'sv', 'da']) await say(lang, 'Una frase qualunque', 5);
  // After 8 seconds of sound, and after 8 more; each with as much of the newest as fits.
  expect(piece.mock.calls.map(([sound, from]) => [sound.length / 16_000, from])).toEqual([
    [10, 'auto'],
    [20, 'auto'],
  ]);
  expect(logged[0]).toBe('calls: 10 s of the call (2 lines) heard as one - «?», not settled yet');
});

it('lets a language go once the call is no longer written in its letters', async () => {
  const { say, toName, settled } = start({ callsFromLast: 'de' });
  await say('de', GERMAN);
  await say('de', GERMAN);
  await say('de', RUSSIAN);
  await say('de', RUSSIAN);
  await say('de', 'да', 1);
  expect(settled()).toBe('de');
  await say('de', RUSSIAN);
  expect(toName()).toBe('auto');
});

it('goes by the language that the person names', async () => {
  const { say, toName, live, chosen, mayVoice } = start();
  live.callsFrom = 'fr';
  chosen();
  expect(await say('ru', RUSSIAN)).toBe('stands');
  expect([toName(), mayVoice({ id: 1, lang: 'ru', guessed: false })]).toEqual(['fr', true]);
  live.callsFrom = 'auto';
  chosen();
  expect(await say('ru', RUSSIAN)).toBe('guessed');
});
