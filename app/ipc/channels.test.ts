import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { RequestPayloads } from '../shared/channels';
import { DEFAULT_SETTINGS } from '../shared/settings';
import { NOWHERE, type Rig, startHandlers, TOKEN } from './testing';

let rig: Rig;
beforeAll(async () => {
  rig = await startHandlers();
});
afterAll(() => rig.end());
beforeEach(() => {
  rig.service.control.reset();
  Object.assign(rig.world, { token: TOKEN, anonymous: false, log: [], done: [] });
  rig.world.settings = { ...DEFAULT_SETTINGS, apiBaseUrl: rig.service.url };
});

/** Every field that a page may send: one that the handler does not hand on is lost without a word. */
type Whole<Payload> = Payload extends readonly unknown[] | string | number
  ? unknown
  : { [Field in keyof Payload]-?: unknown };

interface Case<Payload = unknown> {
  payload?: Payload;
  /** The one request, with the data it sends. */
  request: string;
  sends?: unknown;
  /** What the service says, and what the window hears of it. */
  answer?: unknown;
  reply: object;
  /** Stands in every failure, in place of the data. */
  empty?: object;
  /** Where the channel leaves the common road. */
  refused?: unknown;
  unauthorised?: unknown;
  silent?: unknown;
  signedOut?: unknown;
  /** A 401 does not sign out. */
  keepsSession?: boolean;
}

const REFUSED = { ok: false, status: 422, message: 'not so' };
const SIGNED_OUT = { ok: false, status: 401 };
const UNREACHABLE = { ok: false, status: 0, message: 'Cannot reach Murvo.' };
const NO_NETWORK = { ok: false, status: 0, message: 'networkError' };
const WRONG_SIGN_IN = { ok: false, status: 401, message: 'authErrorGeneric' };
/** Told in the person's language. */
const TOLD = { silent: NO_NETWORK };
/** Words channels carry their empty data twice. */
const twice = (data: object) => ({ ...data, body: data });

const entry = { id: 'a1', final_text: 'Hello.' };
const note = { id: 'n1', title: '', body: 'Milk' };
const noProfessions = twice({ selected: '', selected_ids: [], max_selected: 4, options: [] });
const noTerms = twice({ total: 0, terms: [], excluded: [] });
const noProfile = twice({ about: '', banned_words: [] });
const day = { unit: 'day', start: '2025-11-09', end: '2025-11-09', today: '2025-11-09' };
const card = {
  archetype: 'The wit',
  axes: { humor: 5 },
  signature_moves: ['A pun'],
  avoid: ['Sarcasm'],
  self_description: 'Kind.',
  register_by_language: { de: 'du' },
};
const tz = encodeURIComponent(Intl.DateTimeFormat().resolvedOptions().timeZone);

const CASES: { [Channel in keyof RequestPayloads]?: Case<Whole<RequestPayloads[Channel]>> } = {
  'save-profile-name': {
    payload: { name: 'Ada' },
    request: 'PATCH /v1/account/profile',
    sends: { name: 'Ada' },
    answer: { name: 'Ada' },
    reply: { body: { name: 'Ada' } },
  },
  'get-models': {
    request: 'GET /v1/model',
    answer: { families: [], selected: 'auto' },
    reply: { body: { families: [], selected: 'auto' } },
    empty: { families: [], selected: null },
  },
  'set-model': {
    payload: { family: 'auto' },
    request: 'PUT /v1/model',
    sends: { family: 'auto' },
    reply: { body: {} },
  },
  'get-roles': { request: 'GET /v1/roles', reply: { body: {} }, empty: { roles: [] } },
  'get-personas': { request: 'GET /v1/personas', reply: { body: {} }, empty: { personas: [] } },

  history: {
    request: 'GET /v1/history?limit=50',
    answer: { items: [entry] },
    reply: { items: [entry] },
    empty: { items: [] },
  },
  'history-many': {
    request: 'GET /v1/history?limit=500',
    answer: { items: [entry] },
    reply: { items: [entry] },
    empty: { items: [] },
    refused: { ok: false, status: 422, items: [] },
    silent: { ok: false, status: 0, items: [] },
  },
  'edit-history': {
    payload: { id: 'a/1', finalText: ' Bye. ' },
    request: 'POST /v1/history/a%2F1/edit',
    sends: { final_text: ' Bye. ' },
    answer: entry,
    reply: {},
  },
  'delete-history-item': {
    payload: { id: 'a1' },
    request: 'DELETE /v1/history/a1',
    reply: {},
    silent: { ok: false, status: 0, message: 'network error' },
  },
  'clear-history': {
    request: 'DELETE /v1/history',
    reply: {},
    silent: { ok: false, status: 0, message: 'network error' },
  },
  'search-history': {
    payload: { q: 'two words', lang: 'de' },
    request: 'GET /v1/history/search?q=two%20words&lang=de',
    answer: { results: [entry] },
    reply: { results: [entry], count: 1 },
    empty: { results: [], count: 0 },
  },
  'get-dictionary': {
    request: 'GET /v1/dictionary',
    answer: { terms: ['DevOps'] },
    reply: twice({ terms: ['DevOps'] }),
    empty: twice({ terms: [] }),
  },
  'save-dictionary': {
    payload: { terms: [' Ada ', '', 5, null] },
    request: 'PUT /v1/dictionary',
    sends: { terms: ['Ada', '5'] },
    answer: { terms: ['Ada'] },
    reply: twice({ terms: ['Ada'] }),
    empty: twice({ terms: [] }),
  },
  'dictionary-add': {
    payload: { word: ' Ada ' },
    request: 'POST /v1/dictionary/term',
    sends: { term: 'Ada' },
    answer: { terms: ['Ada'], added: true },
    reply: twice({ terms: ['Ada'], added: true }),
    empty: twice({ terms: [], added: false }),
  },
  'dictionary-term-add': {
    payload: { term: 'Ada' },
    request: 'POST /v1/dictionary/term',
    sends: { term: 'Ada' },
    answer: { terms: ['Ada'], added: false },
    reply: twice({ terms: ['Ada'], added: false }),
    empty: twice({ terms: [], added: false }),
  },
  'get-insights': {
    request: 'GET /v1/insights',
    answer: { edits_count: 3 },
    reply: { insights: { edits_count: 3 } },
    empty: { insights: {} },
  },
  'insights-activity': {
    payload: { unit: 'day', anchor: '2025-11-09', weekStart: 7 },
    request: `GET /v1/insights/activity?unit=day&tz=${tz}&week_start=7&anchor=2025-11-09`,
    answer: { ...day, buckets: [] },
    reply: { activity: { ...day, buckets: [] } },
    empty: { activity: null },
  },
  'get-portrait': {
    request: 'GET /v1/communication-portrait',
    answer: { ready: true },
    reply: { portrait: { ready: true } },
    empty: { portrait: {} },
  },
  'get-style-profile': {
    request: 'GET /v1/style-profile',
    answer: { summary: 'Short.' },
    reply: { profile: { summary: 'Short.' } },
    empty: { profile: {} },
  },
  'reset-style': { request: 'POST /v1/style-profile/reset', sends: {}, answer: { ok: true }, reply: {} },

  'professions-get': {
    request: 'GET /v1/profession',
    answer: { options: [], selected_ids: ['doctor'] },
    reply: { body: { options: [], selected_ids: ['doctor'] } },
    empty: noProfessions,
  },
  'professions-put': {
    payload: { ids: [' doctor', ' '] },
    request: 'PUT /v1/profession',
    sends: { professions: ['doctor'] },
    reply: { body: {} },
    empty: noProfessions,
  },
  'profession-terms': {
    payload: { id: 'law', q: ' writ ', lang: ' EN-gb ', offset: 2.9, limit: 1000 },
    request: 'GET /v1/profession/law/terms?q=writ&lang=en-gb&offset=2&limit=500',
    answer: { total: 1 },
    reply: { body: { total: 1 } },
    empty: noTerms,
  },
  'profession-term-excluded': {
    payload: { term: ' MRI ', excluded: undefined },
    request: 'POST /v1/profession/terms/excluded',
    sends: { term: 'MRI', excluded: true },
    reply: { body: {} },
    empty: noTerms,
  },
  'writing-profile-get': {
    request: 'GET /v1/writing-profile',
    answer: { banned_words: ['synergy'] },
    reply: { body: { banned_words: ['synergy'] } },
    empty: noProfile,
  },
  'writing-profile-put': {
    payload: { about: null, banned_words: ['synergy'] },
    request: 'PUT /v1/writing-profile',
    sends: { about: '', banned_words: ['synergy'] },
    reply: { body: {} },
    empty: noProfile,
  },
  'people-create': {
    payload: { name: ' Lily ', note: undefined },
    request: 'POST /v1/personas',
    sends: { name: 'Lily', note: '' },
    reply: { body: {} },
    empty: twice({ personas: [] }),
  },
  'people-update': {
    payload: { id: 'p1', name: 'Lily', note: ' a friend ' },
    request: 'PUT /v1/personas/p1',
    sends: { name: 'Lily', note: ' a friend ' },
    reply: { body: {} },
    empty: twice({ personas: [] }),
  },
  'people-delete': {
    payload: { id: 'p1' },
    request: 'DELETE /v1/personas/p1',
    reply: { body: {} },
    empty: twice({ personas: [] }),
  },
  'role-create': {
    payload: { name: 'Lawyer', note: 'mine', preset: ' law ' },
    request: 'POST /v1/roles',
    sends: { name: 'Lawyer', note: 'mine', preset: 'law' },
    reply: { body: {} },
    empty: twice({ roles: [] }),
  },
  'role-update': {
    payload: { id: 'r1', name: 'Lawyer', note: '' },
    request: 'PUT /v1/roles/r1',
    sends: { name: 'Lawyer', note: '' },
    reply: { body: {} },
    empty: twice({ roles: [] }),
  },
  'role-delete': {
    payload: { id: 'r1' },
    request: 'DELETE /v1/roles/r1',
    reply: { body: {} },
    empty: twice({ roles: [] }),
  },
  'rewrite-text': {
    payload: { text: ' hello ' },
    request: 'POST /v1/rewrite',
    sends: {
      text: 'hello',
      source_language: 'auto',
      output_language: null,
      tone: 'none',
      audience: 'none',
      role: null,
    },
    answer: { text: 'Hello.' },
    reply: { text: 'Hello.' },
    ...TOLD,
    unauthorised: WRONG_SIGN_IN,
    keepsSession: true,
    signedOut: { ok: false, message: 'not signed in' },
  },
  restyle: {
    payload: {
      text: 'hello',
      sourceLanguage: 'en',
      outputLanguage: '',
      tone: 'dry',
      audience: 'team',
      role: 'law',
    },
    request: 'POST /v1/rewrite',
    sends: { text: 'hello', source_language: 'en', output_language: '', tone: 'dry', audience: 'team', role: 'law' },
    answer: { final_text: 'Hello.', text: 'hello', role_applied: false },
    reply: { text: 'Hello.', corrected: '', roleApplied: false },
    ...TOLD,
    unauthorised: WRONG_SIGN_IN,
    keepsSession: true,
    signedOut: { ok: false, message: 'not signed in' },
  },
  assist: {
    payload: { mode: 'solve', text: 'a trip' },
    request: 'POST /v1/solve',
    sends: { text: 'a trip', source_language: 'auto', target_language: null },
    reply: { plan: '', messages: [] },
    ...TOLD,
    unauthorised: WRONG_SIGN_IN,
    keepsSession: true,
    signedOut: { ok: false, message: 'not signed in' },
  },

  'notes-list': {
    request: 'GET /v1/notes',
    answer: { notes: [note] },
    reply: { body: { notes: [note] } },
    empty: { notes: [] },
  },
  'note-create': {
    payload: { body: '', sourceHistoryId: ' ' },
    request: 'POST /v1/notes',
    sends: { title: '', body: '' },
    answer: note,
    reply: { body: note },
    ...TOLD,
    unauthorised: WRONG_SIGN_IN,
    keepsSession: true,
  },
  'note-update': {
    payload: { id: 'n1', patch: { pinned: true } },
    request: 'PATCH /v1/notes/n1',
    sends: { pinned: true },
    answer: note,
    reply: { body: note },
  },
  'note-delete': { payload: { id: 'n1' }, request: 'DELETE /v1/notes/n1', reply: { body: {} } },
  'support-thread': { request: 'GET /v1/support/messages', reply: { body: {} }, empty: { messages: [] } },
  'support-send': {
    payload: { text: undefined },
    request: 'POST /v1/support/messages',
    sends: { text: '' },
    reply: { body: {} },
  },
  'support-unread': {
    request: 'GET /v1/support/unread',
    answer: { unread: 2 },
    reply: { body: { unread: 2 } },
    empty: { unread: 0 },
  },

  'voice-select': {
    payload: { id: 'm3' },
    request: 'PUT /v1/voice/voices/selected',
    sends: { voice_id: 'm3' },
    answer: { selected: 'm3' },
    reply: { catalogue: { selected: 'm3' } },
    ...TOLD,
    unauthorised: WRONG_SIGN_IN,
    keepsSession: true,
  },
  'voice-delete': {
    request: 'DELETE /v1/voice',
    answer: { enrolled: false },
    reply: { status: { enrolled: false } },
    unauthorised: { ok: false, status: 401, message: 'not so' },
    silent: { ok: false, status: 0, message: 'network error' },
    keepsSession: true,
  },

  'traits-profile': {
    payload: { count: 3, localDate: '2025-11-09', lang: 'de' },
    request: 'GET /v1/traits?count=3&local_date=2025-11-09&lang=de',
    reply: { body: null },
    ...TOLD,
  },
  'traits-answers': {
    payload: {
      answers: { 'warm-1': 4 },
      postponed: ['warm-2'],
      dismissed: ['warm-3'],
      count: 3,
      localDate: '2025-11-09',
      lang: 'de',
    },
    request: 'POST /v1/traits/answers?count=3&lang=de',
    sends: { answers: { 'warm-1': 4 }, postponed: ['warm-2'], dismissed: ['warm-3'], local_date: '2025-11-09' },
    answer: { next: [] },
    reply: { body: { next: [] } },
    ...TOLD,
  },
  'persona-get': {
    request: 'GET /v1/persona',
    answer: { persona: card, duel: { answered: 2, wins: 1 } },
    reply: { persona: card, duel: { answered: 2, wins: 1 } },
    refused: { ok: true, persona: null, duel: null, soft: true },
    silent: { ok: true, persona: null, duel: null, soft: true },
  },
  'persona-save': {
    payload: card,
    request: 'PUT /v1/persona',
    sends: card,
    answer: card,
    reply: { persona: card },
    ...TOLD,
  },
  'persona-delete': { request: 'DELETE /v1/persona', reply: {}, ...TOLD },
  'persona-quiz': { request: 'GET /v1/persona/quiz?lang=en', reply: { cards: [] }, ...TOLD },
  'persona-quiz-submit': {
    payload: { picks: [{ axis: 'humor', value: 5 }] },
    request: 'POST /v1/persona/quiz',
    sends: { picks: [{ axis: 'humor', value: 5 }] },
    answer: card,
    reply: { persona: card },
    ...TOLD,
  },
  'persona-duel': {
    request: 'GET /v1/persona/duel',
    answer: { duel_id: 7, a: 'One', b: 'Two' },
    reply: { duel: { id: '7', a: 'One', b: 'Two' } },
    refused: { ok: true, duel: null, soft: true },
    silent: { ok: true, duel: null, soft: true },
  },
  'persona-duel-pick': {
    payload: { id: 7, choice: 'a' },
    request: 'POST /v1/persona/duel/pick',
    sends: { duel_id: '7', choice: 'a' },
    answer: { picked_persona: true },
    reply: { pickedPersona: true },
    ...TOLD,
  },
  'account-delete': { request: 'DELETE /v1/account', reply: {}, ...TOLD },
};

/** How the channel answers, and whether somebody is still signed in afterwards. */
async function outcome(channel: string, payload: unknown) {
  const reply = await rig.ask(channel, payload);
  const isSignedIn = rig.world.token !== null;
  rig.world.token = TOKEN;
  return { reply, isSignedIn };
}

it.each(Object.entries(CASES))('%s asks once and answers whatever happens', async (channel, expected) => {
  const { payload, request, sends, answer, reply, empty = {} } = expected;
  const path = request.replace(/^\w+ ([^?]+).*$/, '$1');
  const { control } = rig.service;
  control.script(
    answer === undefined ? { path, status: 204 } : { path, body: answer },
    { path, status: 422, body: { detail: 'not so' } },
    { path, status: 401, body: { detail: 'not so' } },
  );

  expect(await outcome(channel, payload)).toEqual({ reply: { ok: true, ...reply }, isSignedIn: true });
  expect(rig.asked()).toEqual([sends === undefined ? request : [request, sends]]);
  expect(await outcome(channel, payload)).toEqual({
    reply: expected.refused ?? { ...REFUSED, ...empty },
    isSignedIn: true,
  });
  expect(await outcome(channel, payload)).toEqual({
    reply: expected.unauthorised ?? { ...SIGNED_OUT, ...empty },
    isSignedIn: expected.keepsSession === true,
  });
  rig.world.settings.apiBaseUrl = NOWHERE;
  expect(await outcome(channel, payload)).toEqual({
    reply: expected.silent ?? { ...UNREACHABLE, ...empty },
    isSignedIn: true,
  });

  rig.world.settings.apiBaseUrl = rig.service.url;
  rig.asked();
  rig.world.token = null;
  expect(await rig.ask(channel, payload)).toEqual(expected.signedOut ?? { ...SIGNED_OUT, ...empty });
  expect(rig.asked()).toEqual([]);
});
