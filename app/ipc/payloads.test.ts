import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type Rig, startHandlers, TOKEN } from './testing';

let rig: Rig;
beforeAll(async () => {
  rig = await startHandlers();
});
afterAll(() => rig.end());
beforeEach(() => {
  rig.service.control.reset();
  Object.assign(rig.world, { token: TOKEN, anonymous: false, log: [], done: [] });
});

const activity = (unit: string, weekStart: string) =>
  `GET /v1/insights/activity?${new URLSearchParams({
    unit,
    tz: Intl.DateTimeFormat().resolvedOptions().timeZone,
    week_start: weekStart,
  })}`;

it.each<[channel: string, payload: unknown, request: string, sends?: unknown]>([
  ['history-many', { limit: 0 }, 'GET /v1/history?limit=500'],
  ['history-many', { limit: 'many' }, 'GET /v1/history?limit=500'],
  ['history-many', { limit: 5000 }, 'GET /v1/history?limit=1000'],
  ['history-many', { limit: -3 }, 'GET /v1/history?limit=1'],
  ['insights-activity', { unit: 'year', anchor: '2025-1-9', weekStart: 8 }, activity('week', '1')],
  ['save-dictionary', { terms: 'Ada' }, 'PUT /v1/dictionary', { terms: [] }],
  ['professions-put', {}, 'PUT /v1/profession', { professions: [] }],
  ['profession-terms', { id: 'law', limit: 0 }, 'GET /v1/profession/law/terms?offset=0&limit=200'],
  ['profession-terms', { id: 'law', limit: 0.5, offset: -4 }, 'GET /v1/profession/law/terms?offset=0&limit=1'],
  [
    'profession-term-excluded',
    { term: 'MRI', excluded: false },
    'POST /v1/profession/terms/excluded',
    { term: 'MRI', excluded: false },
  ],
  ['writing-profile-put', { banned_words: 'no' }, 'PUT /v1/writing-profile', { banned_words: [] }],
  ['writing-profile-put', { banned_words: [' so ', 7] }, 'PUT /v1/writing-profile', { banned_words: [' so ', '7'] }],
  ['note-update', { id: 'n1', patch: 'x' }, 'PATCH /v1/notes/n1', {}],
  ['traits-profile', {}, 'GET /v1/traits?count=5'],
  ['persona-save', undefined, 'PUT /v1/persona', {}],
])('%s of %j asks %s', async (channel, payload, request, sends) => {
  const path = request.replace(/^\w+ ([^?]+).*$/, '$1');
  rig.service.control.script({ path, body: {} });
  await rig.ask(channel, payload);
  expect(rig.asked()).toEqual([sends === undefined ? request : [request, sends]]);
});

it.each<[channel: string, payload: unknown, reply: object]>([
  // These would lead to the whole journal.
  ['delete-history-item', { id: '' }, { ok: false, message: 'no such entry' }],
  ['delete-history-item', { id: '..' }, { ok: false, message: 'no such entry' }],
  ['edit-history', { id: ' . ' }, { ok: false, message: 'no such entry' }],
  ['note-delete', { id: null }, { ok: false, message: 'no such note' }],
  ['note-update', { id: '..', patch: {} }, { ok: false, message: 'no such note' }],
  ['dictionary-add', { word: ' ' }, { ok: false, status: 0, message: 'empty term', terms: [], added: false }],
  ['profession-terms', {}, { ok: false, status: 0, message: 'no profession id', total: 0 }],
  ['profession-term-excluded', { term: ' ' }, { ok: false, status: 0, message: 'empty term' }],
  ['writing-profile-put', {}, { ok: false, status: 0, message: 'nothing to save', body: { about: '' } }],
  ['people-create', { name: ' ' }, { ok: false, status: 422, message: 'name must not be empty', personas: [] }],
  ['people-update', {}, { ok: false, status: 0, message: 'no person id' }],
  ['people-update', { id: 'p1' }, { ok: false, status: 422, message: 'name must not be empty' }],
  ['role-update', { id: '.', name: 'Dr' }, { ok: false, status: 0, message: 'no role id', body: { roles: [] } }],
  ['role-delete', { id: {} }, { ok: false, status: 0, message: 'no role id' }],
  ['rewrite-text', { text: ' ' }, { ok: false, message: 'empty' }],
  ['assist', { mode: 'solve' }, { ok: false, message: 'empty' }],
  ['persona-duel-pick', { id: 'd1', choice: 'both' }, { ok: false, status: 400 }],
  ['persona-duel-pick', { id: 0, choice: 'a' }, { ok: false, status: 400 }],
  ['voice-say', { text: ' ' }, { ok: false, message: 'empty' }],
  ['voice-audio', { historyId: '..' }, { ok: false }],
  ['voice-enroll', { audio: 'bytes' }, { ok: false, message: 'empty' }],
])('%s of %j is refused before anything is asked', async (channel, payload, reply) => {
  expect(await rig.ask(channel, payload)).toMatchObject(reply);
  expect(rig.asked()).toEqual([]);
  expect(rig.world.log).toEqual([]);
});

it.each<[channel: string, status: number, reply: object]>([
  ['delete-history-item', 404, { ok: true }],
  ['clear-history', 404, { ok: false, status: 404 }],
  ['note-delete', 404, { ok: false, status: 404 }],
  ['persona-quiz-submit', 409, { ok: false, exists: true }],
  ['persona-duel-pick', 404, { ok: true, pickedPersona: null, gone: true }],
  ['persona-duel-pick', 409, { ok: true, pickedPersona: null, gone: true }],
])('%s takes a %i for what it means', async (channel, status, reply) => {
  rig.service.control.script({ path: '/v1/*', status, body: { detail: 'It is gone.' } });
  expect(await rig.ask(channel, { id: 'x1', choice: 'a' })).toMatchObject(reply);
});

it.each(['delete-history-item', 'note-delete', 'persona-duel-pick'])(
  '%s believes no 404 of a proxy',
  async (channel) => {
    rig.service.control.script({ path: '/v1/*', status: 404, body: 'no such route' });
    expect(await rig.ask(channel, { id: 'x1', choice: 'a' })).toMatchObject({ ok: false, status: 0 });
  },
);

it('lists the words used most, and signs nobody out for them', async () => {
  const words = Object.fromEntries(Array.from({ length: 30 }, (_, count) => [`w${count}`, count]));
  rig.service.control.script({ path: '/v1/lexicon', body: { words } }, { path: '/v1/lexicon', status: 401 });
  expect(await rig.ask('frequent-words')).toEqual(Array.from({ length: 24 }, (_, place) => `w${29 - place}`));
  expect([await rig.ask('frequent-words'), rig.world.token]).toEqual([[], TOKEN]);
});

it('logs what was changed, and none of the person’s own words', async () => {
  rig.service.control.script(
    { path: '/v1/dictionary/term', body: { terms: ['a', 'Ada'], added: true } },
    { path: '/v1/profession', body: {} },
    { path: '/v1/writing-profile', body: {} },
    { path: '/v1/roles', body: {} },
    { path: '/v1/roles', status: 422, body: { detail: 'The limit is 20.' } },
  );
  await rig.ask('dictionary-add', { word: 'Ada' });
  await rig.ask('professions-put', { ids: ['law', 'doctor'] });
  await rig.ask('writing-profile-put', { about: 'I am Ada', banned_words: ['x'] });
  await rig.ask('role-create', { name: 'Ada', preset: 'law' });
  await rig.ask('role-create', { name: 'Ada' });
  expect(rig.world.log).toEqual([
    'INFO words: dictionary term added (2 total)',
    'INFO words: trades saved (2 picked)',
    'INFO words: writing profile saved (about, banned_words)',
    'INFO words: role added from trade law',
    'WARN words: role-create failed: The limit is 20.',
  ]);
});

it('inserts typed text that was rewritten, and counts its languages only then', async () => {
  rig.service.control.script(
    { path: '/v1/rewrite', body: { final_text: 'Hello.' } },
    { path: '/v1/rewrite', body: { final_text: ' ' } },
    { path: '/v1/rewrite', body: { final_text: 'Bye.' } },
  );
  rig.world.settings.defaultOutputLanguage = 'de';
  await rig.ask('rewrite-text', { text: 'hello' });
  expect(rig.world.done.splice(0)).toEqual(['paste Hello.', 'pair auto>de', 'account read']);
  expect(await rig.ask('rewrite-text', { text: 'hello' })).toEqual({ ok: true, text: ' ' });
  expect(rig.world.done).toEqual([]);
  await rig.ask('restyle', { text: 'hello', sourceLanguage: 'fr' });
  expect(rig.world.done).toEqual(['pair fr>same', 'account read']);
  expect(rig.asked().at(-1)).toMatchObject(['POST /v1/rewrite', { source_language: 'fr', output_language: 'de' }]);
});
