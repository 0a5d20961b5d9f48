/*
 * Runs the service's requests against a started service and checks status and body. The ear is
 * replaced by one that takes the recording's bytes as its transcript, so `say` can dictate any
 * sentence without a speech model. Simple cases are tables of rows that `run` sends one after
 * another for one account; cases that need an id, a cursor or a second account use `ask` and
 * `call` directly. State builds up within a test, so the order of requests matters there, while
 * each test starts a service of its own.
 */
import { describe, expect, it } from 'vitest';
import { addSamples } from './data/samples';
import type { Ear } from './hearing';
import { ada, type Call, endServicesAfterEach, recording, signedIn, startService } from './testing';

endServicesAfterEach();

/** Hears the recording's own bytes as text, so that a test can say anything. */
const readingEar: Ear = {
  open() {
    // Kept for one opened recording, so two dictations do not run into each other.
    let text = '';
    return {
      write(bytes) {
        text += Buffer.from(bytes).toString();
      },
      // Each line of the text counts as one recognised line and empty ones are dropped. The length
      // is a fixed second, whatever was said.
      end: async () => ({ lines: text.split('\n').filter(Boolean), seconds: 1 }),
      drop() {},
    };
  },
  warm() {},
  close() {},
};

const start = () => signedIn({ ear: readingEar });
const say = (text: string, fields?: Record<string, string>) => ({ form: recording(Buffer.from(text), fields) });

/**
 * Method and path, the JSON to send or null for none, the expected status, and the part of the
 * body that must match if that matters.
 */
type Row = [string, Call | unknown[] | Record<string, unknown> | null, number, unknown?];

/** Rows of one table share an account and run in order. */
async function run(rows: Row[]) {
  const { ask } = await start();
  for (const [request, json, status, shape] of rows) {
    // The split is at spaces, so a path or query in a row must not contain one; anything after a
    // second space would be lost.
    const [method = '', where = ''] = request.split(' ');
    const answer = await ask(method, where, json === null ? {} : { json });
    // The message carries the request and the body, because a bare wrong status would not tell
    // which row of a long table failed.
    expect(answer.status, `${request}: ${JSON.stringify(answer.body)}`).toBe(status);
    // Objects may hold more than the shape names, but arrays must agree in length, so `items: []`
    // really demands an empty list.
    if (shape !== undefined) expect(answer.body, request).toMatchObject(shape as object);
  }
}

/**
 * Builds lists that sit right at or just over a limit; without a maker they read "word 0", "word
 * 1" and so on, which later rows can refer to.
 */
const many = (count: number, make: (at: number) => unknown = (at) => `word ${at}`) =>
  Array.from({ length: count }, (_, at) => make(at));

describe('every request of the catalogue', () => {
  // The rows lean on each other. The dictionary first shows that terms are trimmed, repeated ones
  // dropped whatever their case, and long ones cut to 80 characters. Then 199 terms, "word 0" to
  // "word 198", leave one place: "WORD 7" is already there, "the last" is number 200, and the next
  // one is turned down with status 200 and `added: false`, not with an error.
  it('keeps words, people and notes within their limits', async () => {
    // A refused row must leave no trace: the persona with a blank name is not counted, so 20 more
    // still fit and the one after them meets the limit. A writing profile that brings only
    // `banned_words` keeps the earlier `about`, and its banned word then shows up in the local
    // words as a swap for nothing. Deleting an unknown role answers 200 with the list as it was,
    // whereas changing one gives 404.
    await run([
      [
        'PUT /v1/dictionary',
        { terms: [' DevOps ', 'devops', '', 'x'.repeat(90)] },
        200,
        { terms: ['DevOps', 'x'.repeat(80)] },
      ],
      ['PUT /v1/dictionary', { terms: ['a', 5] }, 422],
      ['PUT /v1/dictionary', { terms: many(199) }, 200],
      ['POST /v1/dictionary/term', { term: 'WORD 7' }, 200, { added: false }],
      ['POST /v1/dictionary/term', { term: 'the last' }, 200, { added: true }],
      ['POST /v1/dictionary/term', { term: 'one too many' }, 200, { added: false }],
      [
        'PUT /v1/profession',
        { professions: ['doctor', 'no such'] },
        200,
        { selected_ids: ['doctor'], max_selected: 4 },
      ],
      ['PUT /v1/profession', { professions: ['doctor', 'nurse', 'chef', 'baker', 'pilot'] }, 422],
      ['GET /v1/profession/doctor/terms?q=i&lang=en&offset=1&limit=2', null, 200, { excluded: [] }],
      ['GET /v1/profession/nobody/terms', null, 404],
      [
        'POST /v1/profession/terms/excluded',
        { term: 'MRI', excluded: true },
        200,
        { total: 0, terms: [], excluded: ['MRI'] },
      ],
      ['POST /v1/profession/terms/excluded', { term: 'mri', excluded: false }, 200, { excluded: [] }],
      ['PUT /v1/writing-profile', { about: 'I write\nshort.' }, 200, { about: 'I write short.', banned_words: [] }],
      ['PUT /v1/writing-profile', { banned_words: many(201) }, 422],
      [
        'PUT /v1/writing-profile',
        { banned_words: ['synergy'] },
        200,
        { about: 'I write short.', banned_words: ['synergy'] },
      ],
      ['GET /v1/local/words?swaps_for=', null, 200, { banned: ['synergy'], swaps: [['synergy', '']] }],
      ['POST /v1/personas', { name: ' ', note: '' }, 422, { detail: 'name must not be empty' }],
      [
        'POST /v1/roles',
        { name: 'n'.repeat(50), note: 'n'.repeat(700), preset: 'chef' },
        200,
        {
          roles: [{ name: 'n'.repeat(40), note: 'n'.repeat(600), preset: 'chef' }],
        },
      ],
      ['DELETE /v1/roles/unknown', null, 200, { roles: [{ preset: 'chef' }] }],
      ['PUT /v1/roles/unknown', { name: 'a', note: '' }, 404],
      ...(many(20, (at) => ['POST /v1/personas', { name: `Person ${at}`, note: '' }, 200]) as Row[]),
      ['POST /v1/personas', { name: 'One more', note: '' }, 422, { detail: expect.stringContaining('limit') }],
      ['PUT /v1/model', { family: 'literal' }, 200, { selected: 'literal' }],
      ['PUT /v1/model', { family: 'unknown' }, 422],
      ['POST /v1/notes', { title: '', body: 'Milk' }, 201, { title: '', body: 'Milk', pinned: false }],
      ['PATCH /v1/notes/unknown', { pinned: true }, 404],
      ['POST /v1/clipboard', { text: 'x'.repeat(20_001), source: 'desktop' }, 422],
      ['POST /v1/clipboard', { text: 'copied', source: 'desktop' }, 200, { items: [{ text: 'copied' }] }],
      ['DELETE /v1/clipboard', null, 200],
      ['GET /v1/clipboard', null, 200, { items: [] }],
      ['GET /v1/nothing', null, 404],
    ]);
  });

  it('tells the figures of what was dictated', async () => {
    const { ask } = await start();
    const { body: first } = await ask('POST', '/v1/dictate', say('um how are you\ni am fine', { tone: 'casual' }));
    expect(first).toMatchObject({ raw_text: 'um how are you i am fine', final_text: "How are you? I'm fine." });
    // A private dictation must not appear in any of the figures below; if it were counted,
    // `dictations_total` would be 2.
    await ask('POST', '/v1/dictate', say('nobody may know this', { private: 'true' }));
    // The day in UTC, to agree with `tz=UTC` in the request for activity.
    const today = new Date().toISOString().slice(0, 10);
    const rows: [string, unknown][] = [
      ['/v1/history?limit=50', { items: [{ id: first.id, final_text: "How are you? I'm fine." }] }],
      ['/v1/history/search?q=FINE&lang=all', { count: 1, results: [{ id: first.id }] }],
      ['/v1/history/search?q=fine&lang=ru', { count: 0, results: [] }],
      ['/v1/lexicon', { words: { fine: 1 } }],
      ['/v1/insights', { words_this_month: 5, lang_mix: { en: 100 }, streak_days: 1, dictations_total: 1 }],
      [
        '/v1/insights/activity?unit=day&tz=UTC&week_start=1',
        { start: today, end: today, today, dictations: 1, words: 5 },
      ],
      ['/v1/communication-portrait', { ready: false, words_total: 5, question_share: 50 }],
      ['/v1/style-profile', { facts: { edits_count: 0, avg_words: 5 } }],
    ];
    for (const [where, shape] of rows) expect((await ask('GET', where)).body, where).toMatchObject(shape as object);

    // The style profile above still expects no edits, so the edit has to come after that loop.
    await ask('POST', `/v1/history/${first.id}/edit`, { json: { final_text: 'All fine.' } });
    expect((await ask('GET', '/v1/insights')).body.edits_count).toBe(1);
    expect((await ask('DELETE', `/v1/history/${first.id}`)).status).toBe(200);
    // The same request a second time finds nothing, which shows that the entry is really gone.
    expect((await ask('DELETE', `/v1/history/${first.id}`)).status).toBe(404);
  });

  it('refuses work for accounts and devices that it does not know', async () => {
    const { service, call, token } = await start();
    // The empty header takes the place of the device name that a call would otherwise send.
    const nameless = await call('POST', '/v1/dictate', { token, ...say('hello'), headers: { 'x-murvo-device': '' } });
    expect(nameless).toMatchObject({ status: 400, body: { detail: { error: 'device_required' } } });
    // An account made without signing up has a working token and can read itself, yet dictating
    // with it is refused with 403.
    const silent = service.accounts.addSilent('test-device').token;
    expect((await call('GET', '/v1/account', { token: silent })).body.anonymous).toBe(true);
    expect((await call('POST', '/v1/dictate', { token: silent, ...say('hello') })).status).toBe(403);
  });

  it('writes typed text by rules and says where they end', async () => {
    // "er" and "um" are words in the German sentence and must survive, though "um" is dropped as a
    // filler in English. `role_applied` tells three cases apart: null when no role was asked for,
    // and false when the role does not exist. The id stays empty unless `keep` is set. Rules
    // cannot translate, so English to French is refused, as is a blank text.
    await run([
      [
        'POST /v1/rewrite',
        { text: "i don't know", source_language: 'en', tone: 'formal' },
        200,
        {
          final_text: 'I do not know',
          id: '',
          role_applied: null,
        },
      ],
      [
        'POST /v1/rewrite',
        { text: 'er geht um das Haus', source_language: 'auto', tone: 'concise', role: 'gone' },
        200,
        {
          final_text: 'Er geht um das Haus',
          role_applied: false,
        },
      ],
      ['POST /v1/rewrite', { text: 'hello', source_language: 'en', output_language: 'fr' }, 422],
      ['POST /v1/rewrite', { text: ' ', source_language: 'en' }, 422],
      [
        'POST /v1/rewrite',
        { text: 'kept', source_language: 'en', keep: true },
        200,
        { id: expect.stringMatching(/.{32}/) },
      ],
      [
        'POST /v1/enrich',
        { text: 'maybe we are late', source_language: 'en', target_language: null },
        200,
        {
          variants: expect.arrayContaining(['We are late']),
        },
      ],
      [
        'POST /v1/solve',
        { text: 'we are late', source_language: 'en', target_language: null },
        200,
        {
          messages: expect.arrayContaining(['We are late']),
        },
      ],
    ]);
  });

  it('counts dictations of the computer once', async () => {
    // The client's own id is what marks a repeat; the text plays no part in that here.
    const entry = (client_id: string, final_text: string) => ({
      client_id,
      raw_text: final_text,
      final_text,
      source_lang: null,
      at_ms: 1e12,
    });
    // The second entry has no text. It is charged all the same, but gets no id and no place in the
    // history, so two entries give one id.
    const entries = [entry('a-1', 'Hello.'), entry('a-2', '')];
    // The second request repeats both entries and adds one, so it charges 1 and reports 2
    // duplicates. The id "constructor" is also the name of a property that every plain object
    // inherits, so a careless lookup would take it for one already seen. One request may hold 50
    // entries, and 51 are refused as a whole.
    await run([
      ['POST /v1/local/charge', { entries }, 200, { charged: 2, duplicates: 0, ids: [expect.any(String)] }],
      [
        'POST /v1/local/charge',
        { entries: [...entries, entry('constructor', 'Hi.')] },
        200,
        { charged: 1, duplicates: 2 },
      ],
      ['POST /v1/local/charge', { entries: many(51, (at) => entry(`b-${at}`, '')) }, 422],
      ['GET /v1/history?limit=9', null, 200, { items: [{ final_text: 'Hello.' }, { final_text: 'Hi.' }] }],
      ['POST /v1/history/apps', { items: [{ id: 'ab-1', app: { name: 'Chrome', ms: 5, secret: 1 } }] }, 200],
      ['GET /v1/history/apps', null, 200, { apps: { 'ab-1': { name: 'Chrome', ms: 5 } } }],
      ['POST /v1/history/apps', { items: many(401, (at) => ({ id: `c-${at}`, app: {} })) }, 422],
    ]);
  });

  it('makes a card from the quiz, pairs texts for it and asks about traits', async () => {
    const { ask } = await start();
    const { cards } = (await ask('GET', '/v1/persona/quiz?lang=ru')).body;
    // Takes side `a` of every card, so the answers, and with them the axes checked below, are the
    // same in each run.
    const picks = cards.map(({ axis, a }: { axis: string; a: { value: number } }) => ({ axis, value: a.value }));
    expect((await ask('GET', '/v1/persona')).body.persona).toBeNull();
    const { body: card } = await ask('POST', '/v1/persona/quiz', { json: { picks } });
    expect(card).toMatchObject({ archetype: expect.any(String), axes: { directness: 5, verbosity: 1 } });
    // With a card in place the quiz cannot be handed in again.
    expect((await ask('POST', '/v1/persona/quiz', { json: { picks } })).status).toBe(409);
    expect((await ask('PUT', '/v1/persona', { json: { ...card, axes: { warmth: 9 } } })).status).toBe(422);

    // Without dictations there is nothing to pair, and the answer is 204 with no body.
    expect((await ask('GET', '/v1/persona/duel')).status).toBe(204);
    // Sent one after the other, so that "it's late" is surely the latest text.
    for (const text of ["i can't come", "it's late"]) await ask('POST', '/v1/dictate', say(text));
    const { duel_id, a, b } = (await ask('GET', '/v1/persona/duel')).body;
    // Which text stands on which side is not fixed, so the pair is sorted before it is compared,
    // and the choice below looks for the side that holds "It is late".
    expect([a, b].sort()).toEqual(['It is late', "It's late"]);
    const pick = { json: { duel_id, choice: a === 'It is late' ? 'a' : 'b' } };
    expect((await ask('POST', '/v1/persona/duel/pick', pick)).body).toEqual({ picked_persona: true });
    // A duel is settled by its first pick; the same id again is a conflict.
    expect((await ask('POST', '/v1/persona/duel/pick', pick)).status).toBe(409);

    const { next } = (await ask('GET', '/v1/traits?count=5&local_date=2025-03-01')).body;
    // Answers all five questions with a 4, which fills the daily goal of 5 at one stroke and
    // starts the streak.
    const answers = Object.fromEntries(next.map(({ id }: { id: string }) => [id, 4]));
    const after = await ask('POST', '/v1/traits/answers?count=5', { json: { answers, local_date: '2025-03-01' } });
    expect(after.body.daily).toEqual({ goal: 5, today: 5, streak: 1 });
    expect(after.body.next).toHaveLength(5);
    // The next five must be new questions, so the first of them is checked against those just
    // answered.
    expect(Object.keys(answers)).not.toContain(after.body.next[0].id);
  });

  it('takes photos into the support chat and gives back any part of them', async () => {
    const { ask } = await start();
    // The text field is sent empty, so the photo alone has to be enough for a message.
    const file = (bytes: Uint8Array, type: string) => {
      const form = new FormData();
      form.append('text', '');
      form.append('file', new File([new Uint8Array(bytes)], 'photo', { type }));
      return { form };
    };
    const photo = Buffer.from('0123456789');
    const { id } = (await ask('POST', '/v1/support/attachments', file(photo, 'image/png'))).body;
    // Both ends of a range are included: bytes 2 to 4 of "0123456789" are "234", three of ten.
    const part = await ask('GET', `/v1/support/attachments/${id}`, { headers: { range: 'bytes=2-4' } });
    expect([part.status, part.bytes.toString(), part.headers.get('content-range')]).toEqual([
      206,
      '234',
      'bytes 2-4/10',
    ]);
    // Wrong type, no content, and one byte more than 25 MiB, each with a status of its own.
    const refused: [Uint8Array, string, number][] = [
      [photo, 'text/html', 415],
      [new Uint8Array(0), 'image/png', 422],
      [new Uint8Array(25 * 1024 * 1024 + 1), 'image/png', 413],
    ];
    for (const [bytes, type, status] of refused) {
      expect((await ask('POST', '/v1/support/attachments', file(bytes, type))).status).toBe(status);
    }
    // One unread message and two in all: the photo and the reply to it. The refused files have
    // added nothing.
    expect((await ask('GET', '/v1/support/unread')).body).toEqual({ unread: 1 });
    expect((await ask('GET', '/v1/support/messages')).body.messages).toHaveLength(2);
    // Fetching the messages marks them as read, so the count must be asked for before and after.
    expect((await ask('GET', '/v1/support/unread')).body).toEqual({ unread: 0 });
    // The file that is too large takes a busy computer long.
  }, 30_000);

  it('gives the account out and takes it back, and no other file', async () => {
    const { ask, call } = await start();
    await ask('POST', '/v1/dictate', say('take me along'));
    await ask('PUT', '/v1/dictionary', { json: { terms: ['Murvo'] } });
    const { body: file } = await ask('GET', '/v1/account/export');
    // Searches the whole text of the export, so a password hash would be noticed at any depth.
    expect(JSON.stringify(file)).not.toContain('hash');
    // A second account, since importing into the first would find everything there already.
    const other = (await call('POST', '/auth/signup', { json: { ...ada, email: 'b@example.org' } })).body.access_token;
    const bring = (json: unknown) => call('POST', '/v1/account/import', { token: other, json });
    // A schema version that is not known and a note with a number for its id are both refused.
    expect((await bring({ ...file, schema_version: 99 })).status).toBe(422);
    expect((await bring({ ...file, notes: [{ id: 5 }] })).status).toBe(422);
    // A refused file must not be taken in halfway: the history in the same file was valid, and
    // still nothing of it arrived.
    expect((await call('GET', '/v1/history', { token: other })).body.items).toEqual([]);
    expect((await bring(file)).body).toMatchObject({ history_imported: 1, dictionary_terms_added: 1 });
    // The same file again adds nothing, because entries and terms that are already there are
    // passed over.
    expect((await bring(file)).body).toMatchObject({ history_imported: 0, dictionary_terms_added: 0 });
    expect((await ask('DELETE', '/v1/account')).status).toBe(204);
    // The token dies with the account.
    expect((await ask('GET', '/v1/account')).status).toBe(401);
  });
});

describe('the samples', () => {
  it('give every figure something to show', async () => {
    const { service, ask } = await start();
    const account = service.accounts.byEmail(ada.email);
    // Fills the account in the service's memory directly. If it were not found, the portrait below
    // would not be ready and the test would fail there.
    if (account) addSamples(account);
    expect((await ask('GET', '/v1/communication-portrait')).body).toMatchObject({
      ready: true,
      notes: [expect.anything()],
    });
    const { items } = (await ask('GET', '/v1/history')).body;
    expect(items.map((item: { final_text: string }) => item.final_text)).toContain(
      'We could get the refund this week.',
    );
  });
});

describe('Google sign-in', () => {
  it('asks what becomes of the dictations made without an account', async () => {
    const { service, call } = await startService({ ear: readingEar });
    // Signs up from another device, so that the account without a sign-up below belongs to a
    // different device.
    await call('POST', '/auth/signup', { json: ada, headers: { 'x-murvo-device': 'another' } });
    const silent = service.accounts.addSilent('test-device');
    const gone = { raw_text: 'a', final_text: 'A', source_lang: 'en', target_lang: 'hy', tone: 'none', voice: false };
    silent.account.history.push({ id: 'x', created_at: new Date().toISOString(), ...gone });
    const exchange = (code: string, merge?: string) => {
      // Puts the good code in before every exchange, so that none depends on what an earlier one
      // left behind; "bad" is never put in.
      service.accounts.googleCodes.set('good', { email: ada.email });
      const json = { code, code_verifier: 'v', redirect_uri: 'http://127.0.0.1:1', merge };
      return call('POST', '/auth/google/desktop', { json });
    };
    expect((await exchange('bad')).status).toBe(422);
    // Without a `merge` choice nothing is decided for the person. The conflict names both counts,
    // one dictation here and none in the account, to choose by.
    expect(await exchange('good')).toMatchObject({
      status: 409,
      body: { detail: { error: 'merge_required', email: ada.email, guest_dictations: 1, existing_dictations: 0 } },
    });
    const { body } = await exchange('good', 'merge');
    expect(body.email).toBe(ada.email);
    // The dictation has moved into the account, and the old token no longer opens anything.
    expect((await call('GET', '/v1/history', { token: body.access_token })).body.items).toHaveLength(1);
    expect((await call('GET', '/v1/account', { token: silent.token })).status).toBe(401);
  });
});

describe('a recording that is sent again', () => {
  it('gets the lost answer and no second journal entry', async () => {
    const { service, ask } = await start();
    // Cuts the connection for one dictation, so the client sees an error and cannot know whether
    // its words were taken in.
    service.control.script({ path: '/v1/dictate', cut: 'answered' });
    await expect(ask('POST', '/v1/dictate', say('only once'))).rejects.toThrow();
    const { body } = await ask('POST', '/v1/dictate', say('only once'));
    // The repeated recording is answered with the id of the single entry, so the work was not done
    // twice.
    expect((await ask('GET', '/v1/history')).body.items).toMatchObject([{ id: body.id }]);
    // The same words said again later are a dictation of their own.
    await ask('POST', '/v1/dictate', say('only once'));
    // The repeat was forgiven once. If equal recordings were always treated as a repeat, this
    // would still be 1.
    expect((await ask('GET', '/v1/history')).body.items).toHaveLength(2);
  });
});

describe('agents', () => {
  it('answer a dictation that calls them, and ask before they delete', async () => {
    const { ask } = await start();
    const { agents } = (await ask('GET', '/v1/agents')).body;
    // The fields with which a device allows its dictation to be taken as a call to an agent.
    const opted = { agent_call: '1', client_turn_id: 't1', local_time: '2025-03-01T14:05:00+01:00' };
    const said = await ask('POST', '/v1/dictate', say('hey murvo what time is it', opted));
    // The words went to the agent, so there is no text to insert; a `final_text` here would be
    // typed into the person's document as well.
    expect(said.body).toMatchObject({ final_text: '', addressed: { connection_id: agents[0].id, lone: false } });
    const polled = (await ask('GET', '/v1/agents/events?after=0&wait=25')).body;
    // 14:05 is the clock in `local_time`, not 13:05 as in UTC.
    expect(polled.events).toMatchObject([{ type: 'reply.done', data: { text: 'It is 14:05.' } }]);

    // The request keeps its "please" in the verdict, but the agent drops it before the rules are
    // tried; otherwise no rule that begins with "write" would fit.
    const letter = (await ask('POST', '/v1/dictate', say('computer please write hello', opted))).body.addressed;
    expect(letter).toMatchObject({ connection_id: agents[1].id, request: 'Please write hello' });
    // Asking after the last cursor leaves out the event already read, so the letter comes first.
    const written = (await ask('GET', `/v1/agents/events?after=${polled.cursor}&wait=25`)).body;
    expect(written.events[0]).toMatchObject({
      turn_id: letter.turn_id,
      data: { insert: expect.stringContaining('Hello,\n\nHello.') },
    });

    await ask('POST', '/v1/clipboard', { json: { text: 'secret' } });
    // Left waiting on purpose while the turn is sent. The approval either wakes this poll or is
    // already stored when it arrives.
    const waiting = ask('GET', `/v1/agents/events?after=${written.cursor}&wait=25`);
    const turn = new FormData();
    turn.append('text', 'clear the clipboard');
    await ask('POST', `/v1/agents/${agents[0].id}/turns`, { form: turn });
    const [{ type, data }] = (await waiting).body.events;
    expect(type).toBe('approval');
    // Nothing may be deleted at the mere request; the text goes only after the approval below.
    expect((await ask('GET', '/v1/clipboard')).body.items).toHaveLength(1);
    await ask('POST', `/v1/agents/approvals/${data.approval_id}`, { json: { decision: 'approve' } });
    expect((await ask('GET', '/v1/clipboard')).body.items).toEqual([]);
  });
});
