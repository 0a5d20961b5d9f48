/*
 * Calls each operation of the program's real client against a started service, as a check that the
 * two agree. The steps in `day` run one by one and hand on a token, a reset code, an export and a
 * passport through shared variables, so their order is part of the test. Failures are gathered and
 * compared at the end. It uses the service's own ear, and is skipped where that cannot hear.
 */
import { expect, it } from 'vitest';
import { type ApiClient, createApiClient } from '../../app/service/api-client';
import { connectionPool, createApiRequest } from '../../app/service/api-request';
import { isRecord } from './input';
import { ada, cannotHear, endServicesAfterEach, goForward, startService } from './testing';

endServicesAfterEach();

/**
 * Anything other than a record with an array under this name counts as an empty list, so a step
 * fails at its own request and not while reading an answer.
 */
const list = (answer: unknown, name: string): unknown[] => {
  const found = isRecord(answer) ? answer[name] : undefined;
  return Array.isArray(found) ? found : [];
};
const idOf = (item: unknown) => String(isRecord(item) ? item.id : '');

it.skipIf(cannotHear())(
  'answers everything that the program can ask',
  async () => {
    const { service } = await startService();
    const base = service.url;
    // Held here so that it can be closed at the end; the connections would otherwise outlive the
    // test.
    const pool = connectionPool();
    // The client wants a place to put a renewed token, and this test has no use for one.
    const session = { keepRenewed() {} };
    const deviceIdentity = { current: () => 'test-device' };
    const client = createApiClient(createApiRequest({ logger: console, deviceIdentity, session, pool }));
    // Empty until a sign-in fills it. The steps read it when they run, not when `day` is built, so
    // they see the latest token.
    let token = '';
    let exported: unknown;
    let passport: unknown;
    let code = '';

    const signIn = async (answer: Promise<unknown>) => {
      const record = await answer;
      token = String(isRecord(record) ? record.access_token : '');
    };
    // The id of the first item in a list that was just fetched, or an empty text when there is
    // none. Updates and deletions use it, which is why something must have been created before
    // them.
    const first = async (answer: Promise<unknown>, name: string) => idOf(list(await answer, name)[0]);

    /** In the order of a person's day; a request that the program learns needs a line here. */
    const day: { [Operation in keyof ApiClient]: () => Promise<unknown> } = {
      healthz: () => client.healthz(base),
      signup: () => signIn(client.signup(base, ada.email, ada.password)),
      requestReset: async () => {
        await client.requestReset(base, ada.email);
        // The code would reach a person by mail; here it is taken from the service's mailbox for
        // the next step.
        code = service.mailbox.mails[0]?.code ?? '';
      },
      resetWithCode: () => client.resetWithCode(base, ada.email, code, 'battery staple'),
      // Signs in with the password that the reset has just set, which proves that it took effect.
      login: () => signIn(client.login(base, ada.email, 'battery staple')),
      googleDesktop: () => {
        // Stands in for the visit to Google: the code is made known to the service before the
        // client brings it.
        service.accounts.googleCodes.set('code', { email: ada.email });
        return client.googleDesktop(base, { code: 'code', verifier: 'v', redirectUri: 'http://127.0.0.1:1' });
      },
      account: () => client.account(base, token),
      putProfile: () => client.putProfile(base, token, 'Ada'),
      models: () => client.models(base, token),
      setModel: async () => client.setModel(base, token, await first(client.models(base, token), 'families')),
      // The recording that the history steps live on: it is searched for "forward", edited, and
      // deleted near the end.
      dictate: () => client.dictate(base, token, goForward(), { sourceLanguage: 'en' }),
      rewrite: () => client.rewrite(base, token, { text: 'hello', source_language: 'auto', output_language: null }),
      enrich: () => client.enrich(base, token, { text: 'hello', source_language: 'auto', target_language: null }),
      solve: () => client.solve(base, token, { text: 'hello', source_language: 'auto', target_language: null }),
      history: () => client.history(base, token),
      searchHistory: () => client.searchHistory(base, token, 'forward', 'all'),
      editHistory: async () =>
        client.editHistory(base, token, await first(client.history(base, token), 'items'), 'Go.'),
      historyAppsSet: () => client.historyAppsSet(base, token, [{ id: 'a', app: { name: 'Chrome' } }]),
      historyAppsGet: () => client.historyAppsGet(base, token),
      insights: () => client.insights(base, token),
      insightsActivity: () => client.insightsActivity(base, token, { unit: 'week', tz: '', week_start: '1' }),
      portrait: () => client.portrait(base, token),
      styleProfile: () => client.styleProfile(base, token),
      lexicon: () => client.lexicon(base, token),
      putDictionary: () => client.putDictionary(base, token, ['DevOps']),
      addDictionaryTerm: () => client.addDictionaryTerm(base, token, 'Murvo'),
      getDictionary: () => client.getDictionary(base, token),
      localWords: () => client.localWords(base, token, ''),
      localCharge: () => client.localCharge(base, token, [{ client_id: 'a', raw_text: 'hi', final_text: 'Hi.' }]),
      professions: () => client.professions(base, token),
      putProfessions: () => client.putProfessions(base, token, ['doctor']),
      professionTerms: () => client.professionTerms(base, token, { id: 'doctor', offset: 0, limit: 200 }),
      setProfessionTermExcluded: () => client.setProfessionTermExcluded(base, token, 'MRI', true),
      putWritingProfile: () => client.putWritingProfile(base, token, { about: 'short' }),
      writingProfile: () => client.writingProfile(base, token),
      // The role must exist before it is updated, listed and deleted; personas and notes go
      // through the same round.
      createRole: () => client.createRole(base, token, 'Doctor', '', 'doctor'),
      updateRole: async () => client.updateRole(base, token, await first(client.roles(base, token), 'roles'), 'Dr', ''),
      roles: () => client.roles(base, token),
      deleteRole: async () => client.deleteRole(base, token, await first(client.roles(base, token), 'roles')),
      createPersona: () => client.createPersona(base, token, 'Lily', ''),
      updatePersona: async () =>
        client.updatePersona(base, token, await first(client.personas(base, token), 'personas'), 'Li', ''),
      personas: () => client.personas(base, token),
      deletePersona: async () =>
        client.deletePersona(base, token, await first(client.personas(base, token), 'personas')),
      noteCreate: () => client.noteCreate(base, token, { title: '', body: 'Milk' }),
      noteUpdate: async () =>
        client.noteUpdate(base, token, await first(client.notes(base, token), 'notes'), { pinned: true }),
      notes: () => client.notes(base, token),
      noteDelete: async () => client.noteDelete(base, token, await first(client.notes(base, token), 'notes')),
      clipboardPush: () => client.clipboardPush(base, token, 'copied', 'desktop'),
      clipboard: () => client.clipboard(base, token),
      clipboardClear: () => client.clipboardClear(base, token),
      voiceCatalogue: () => client.voiceCatalogue(base, token),
      voiceSelect: async () =>
        client.voiceSelect(base, token, await first(client.voiceCatalogue(base, token), 'voices')),
      voiceStatus: () => client.voiceStatus(base, token),
      // No voice is built here, and the person is told so.
      voiceEnroll: () =>
        expect(client.voiceEnroll(base, token, new Uint8Array(30_000))).rejects.toThrow('cannot build'),
      voiceDelete: () => client.voiceDelete(base, token),
      personaQuiz: () => client.personaQuiz(base, token, 'en'),
      personaQuizSubmit: () => client.personaQuizSubmit(base, token, [{ axis: 'warmth', value: 5 }]),
      persona: () => client.persona(base, token),
      personaSave: () => client.personaSave(base, token, { axes: { warmth: 4 }, self_description: 'Kind.' }),
      personaDuel: () => client.personaDuel(base, token),
      // There is no such duel, so a refusal is the right answer. The expectation turns the
      // rejection into a success, and the step is not counted among the failures.
      personaDuelPick: () => expect(client.personaDuelPick(base, token, 'gone', 'a')).rejects.toThrow('unknown'),
      personaDelete: () => client.personaDelete(base, token),
      traits: () => client.traits(base, token),
      traitsAnswers: () => client.traitsAnswers(base, token, { answers: {}, postponed: [], dismissed: [] }),
      supportSend: () => client.supportSend(base, token, 'Hello'),
      supportAttach: () =>
        client.supportAttach(base, token, { bytes: new Uint8Array(9), name: 'a.png', mime: 'image/png' }),
      supportUnread: () => client.supportUnread(base, token),
      supportThread: () => client.supportThread(base, token),
      voicePassport: async () => {
        // Kept for the import in the next step, which gives the service back its own file.
        passport = await client.voicePassport(base, token);
      },
      voicePassportImport: () => client.voicePassportImport(base, token, passport),
      accountExport: async () => {
        // The export is kept in the same way, and goes back into the account it came from.
        exported = await client.accountExport(base, token);
      },
      accountImport: () => client.accountImport(base, token, exported),
      resetStyleProfile: () => client.resetStyleProfile(base, token),
      forgetLexicon: () => client.forgetLexicon(base, token),
      // Comes after the export and needs the dictation to be there still, so it must stand before
      // the history is cleared.
      deleteHistoryItem: async () =>
        client.deleteHistoryItem(base, token, await first(client.history(base, token), 'items')),
      clearHistory: () => client.clearHistory(base, token),
      // Must stay last, since the token is worth nothing once the account is gone.
      accountDelete: () => client.accountDelete(base, token),
    };

    const refused: string[] = [];
    // Entries come in the order they are written above, and each is awaited before the next
    // begins.
    for (const [operation, ask] of Object.entries(day)) {
      // A failed step is noted by name and the day goes on, so one run shows every operation that
      // is refused. A step that rests on a failed one may be listed too; the first in the list is
      // the one to look at.
      await ask().catch((error: unknown) => refused.push(`${operation}: ${String(error)}`));
    }
    // Closed before the comparison, because a failed expectation would skip whatever follows it.
    await pool.close();
    expect(refused).toEqual([]);
  },
  30_000,
);
