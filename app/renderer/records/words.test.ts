/*
 * Checks the stores behind the words that a person keeps: dictionary, self-description,
 * professions, roles and people. An edit shows at once, is sent over what the service has, and is
 * taken back alone when it is refused; text typed meanwhile has to survive both. Requests held
 * open by `answeredLater` are answered by their number, and `later()` moves the fake clock, which
 * also drives delays and the age of what was read. The last two tests run through `createRecords`,
 * where the stores are wired together.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Role } from '../../shared/words';
import { ask } from '../kit/ask';
import { createRecords, type RecordsPorts } from '.';
import { createDictionary, type DictionaryPorts } from './dictionary';
import { createDirectory } from './directory';
import { createProfessions, type ProfessionsPorts } from './professions';
import { createProfile, type ProfilePorts } from './profile';
import { answeredLater, bridge, keptNowhere, REFUSED } from './testing';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const terms = (...words: string[]) => ({ ok: true, terms: words });

it('overwrites no dictionary that it has not just read', async () => {
  let stored = ['Ada', 'Berlin'];
  // The service starts out unreachable, so the only words at hand are those restored from an
  // earlier run.
  let isDown = true;
  const saveDictionary = vi.fn(async (words: string[]) => {
    stored = words;
    return terms(...words);
  });
  const dictionary = createDictionary({
    api: bridge<DictionaryPorts['api']>({
      getDictionary: async () => (isDown ? REFUSED : terms(...stored)),
      saveDictionary,
    }),
    ask,
  });
  dictionary.restore(['Ada']);
  // Shown at once and without its blanks, but saving replaces the whole list, so a read has to
  // come first.
  const adding = dictionary.addTerm(' Cyrus ');
  expect(dictionary.dictionaryTerms()).toEqual(['Ada', 'Cyrus']);
  // The read is refused, so nothing is sent and the word goes again. A save here would have left
  // the service with Ada and Cyrus, and Berlin lost.
  expect([await adding, dictionary.dictionaryTerms(), saveDictionary.mock.calls]).toEqual([REFUSED, ['Ada'], []]);

  isDown = false;
  expect(await dictionary.addTerm('Cyrus')).toEqual({ ok: true, outcome: 'added' });
  // Berlin was never shown here, yet it stays: the edit is applied to the list just read, not to
  // the restored one.
  expect(stored).toEqual(['Ada', 'Berlin', 'Cyrus']);

  // Meanwhile a phone adds a word, and the window has stood open all the time.
  stored = [...stored, 'Delhi'];
  // Two minutes are more than the 60,000 ms for which a read counts as fresh, so the removal reads
  // again and finds Delhi.
  await later(120_000);
  await dictionary.removeTerm('Ada');
  expect(stored).toEqual(['Berlin', 'Cyrus', 'Delhi']);

  stored = [...stored, 'Essen'];
  // The clock goes back two hours, so the last read seems to lie in the future. Its distance
  // counts in both directions; otherwise it would pass as fresh and Essen would be overwritten.
  vi.setSystemTime(Date.now() - 7_200_000);
  await dictionary.removeTerm('Berlin');
  expect(stored).toEqual(['Cyrus', 'Delhi', 'Essen']);
});

it('takes a refused word back and leaves the ones around it', async () => {
  const saving = answeredLater<object>();
  const dictionary = createDictionary({
    api: bridge<DictionaryPorts['api']>({ getDictionary: async () => terms('Ada'), saveDictionary: saving.method }),
    ask,
  });
  await dictionary.loadDictionary();
  dictionary.addTerm('Berlin');
  dictionary.removeTerm('Ada');
  dictionary.addTerm('Cyrus');
  // Three edits lie over the list that was read, though none has been answered yet.
  expect(dictionary.dictionaryTerms()).toEqual(['Berlin', 'Cyrus']);
  // One request is open at a time: `later()` lets the next one go out, and the newest call is the
  // one to answer.
  for (const answer of [REFUSED, terms(), terms('Cyrus')]) {
    await later();
    saving.answer(saving.method.mock.calls.length - 1, answer);
  }
  await later();
  // With Berlin refused, the removal of Ada is applied to Ada alone and sends an empty list; Cyrus
  // then goes out by itself.
  expect(saving.method.mock.calls).toEqual([[['Ada', 'Berlin']], [[]], [['Cyrus']]]);
  expect(dictionary.dictionaryTerms()).toEqual(['Cyrus']);
});

// Being known or blank is told before being full, and "ada" is known as "Ada". None of the three
// is an error, and none reaches the service.
it.each([
  ['ada', 'known', 0],
  ['  ', 'empty', 0],
  ['New', 'full', 0],
])('tells of %j in a full dictionary that it is "%s"', async (word, outcome, saves) => {
  // Ada and 199 more make 200 words, which is the limit here.
  const full = terms('Ada', ...Array.from({ length: 199 }, (_, at) => `w${at}`));
  const saveDictionary = vi.fn();
  const dictionary = createDictionary({
    api: bridge<DictionaryPorts['api']>({ getDictionary: async () => full, saveDictionary }),
    ask,
  });
  await dictionary.loadDictionary();
  expect([await dictionary.addTerm(word), saveDictionary.mock.calls.length]).toEqual([{ ok: true, outcome }, saves]);
});

it('keeps the typed self-description over reads and saves', async () => {
  const saving = answeredLater<object>();
  let about = 'old';
  const profile = createProfile({
    ...keptNowhere,
    api: bridge<ProfilePorts['api']>({
      getWritingProfile: async () => ({ ok: true, body: { about, banned_words: [] } }),
      saveWritingProfile: saving.method,
    }),
    ask,
  });
  await profile.loadProfile();
  profile.editAbout('I am');
  // Changed on another device. The read brings it in, but the typed text stays in the field.
  about = 'from the phone';
  await profile.loadProfile();
  profile.saveAbout();
  profile.editAbout('I am a doctor');
  await later();
  saving.answer(0, { ok: true, body: { about: 'I am', banned_words: [] } });
  await later();
  expect([saving.method.mock.calls, profile.about(), profile.isAboutChanged()]).toEqual([
    [[{ about: 'I am' }]],
    'I am a doctor',
    true,
  ]);
});

it('saves no self-description over one that could not be read', async () => {
  const reading = answeredLater<object>();
  const saveWritingProfile = vi.fn(async () => ({ ok: true, body: {} }));
  const profile = createProfile({
    ...keptNowhere,
    api: bridge<ProfilePorts['api']>({ getWritingProfile: reading.method, saveWritingProfile }),
    ask,
  });
  profile.restore({ about: 'old', banned_words: [] });
  profile.loadProfile();
  profile.editAbout('old, typed');
  const saved = profile.saveAbout();
  await later();
  // Only this one read is answered. The waiting save has to end with its failure; a read of its
  // own would stay open and the test would hang.
  reading.answer(0, REFUSED);
  expect([(await saved).ok, saveWritingProfile.mock.calls, profile.about()]).toEqual([false, [], 'old, typed']);
});

it('tells of the form that the service gave the self-description, and keeps a text that was put back meanwhile', async () => {
  const saving = answeredLater<object>();
  const told = (about: string) => ({ ok: true, body: { about, banned_words: [] } });
  const profile = createProfile({
    ...keptNowhere,
    api: bridge<ProfilePorts['api']>({ getWritingProfile: async () => told('old'), saveWritingProfile: saving.method }),
    ask,
  });
  await profile.loadProfile();
  let drawn: unknown;
  profile.onChange(() => {
    drawn = [profile.about(), profile.isAboutChanged()];
  });
  // The service cuts off the blank and answers "old", the same as it had before. Listeners must
  // hear of it all the same, or the field would go on showing the blank.
  profile.editAbout('old ');
  profile.saveAbout();
  await later();
  saving.answer(0, told('old'));
  await later();
  expect(drawn).toEqual(['old', false]);

  profile.editAbout('new');
  profile.saveAbout();
  await later();
  // Back to the text from before the save. Once the service has "new", this "old" is a change
  // again and must not be taken for saved.
  profile.editAbout('old');
  saving.answer(1, told('new'));
  await later();
  expect(drawn).toEqual(['old', true]);
});

it('saves quick picks of professions together, and goes back to before the first when they are refused', async () => {
  // One of at most two is picked, so removing a makes room for both b and c.
  const body = { options: ['a', 'b', 'c'].map((id) => ({ id })), selected_ids: ['a'], max_selected: 2 };
  const saveProfessions = vi.fn(async () => REFUSED);
  const professions = createProfessions({
    api: bridge<ProfessionsPorts['api']>({ getProfessions: async () => ({ ok: true, body }), saveProfessions }),
    ask,
    findText: (key) => key,
  });
  await professions.loadProfessions();
  const picks = [professions.removeProfession('a'), professions.addProfession('b'), professions.addProfession('c')];
  await later(300);
  // Two are picked already, so this one changes nothing and still resolves with `ok: true`.
  picks.push(professions.addProfession('a'));
  expect(professions.selectedIds()).toEqual(['b', 'c']);
  await later(350);
  // The quick picks end in one request with the final choice, so there is no state in between to
  // fall back to.
  expect(saveProfessions.mock.calls).toEqual([[['b', 'c']]]);
  expect(professions.selectedIds()).toEqual(['a']);
  // One refusal, told once.
  expect((await Promise.all(picks)).map(({ ok }) => ok)).toEqual([false, true, true, true]);
});

it('keeps in the form what was typed while its entry was saved', async () => {
  const roles: Role[] = [];
  const creating = answeredLater<object>();
  const renaming = answeredLater<object>();
  const directory = createDirectory<Role>({
    ...bridge<Parameters<typeof createDirectory<Role>>[0]>({ create: creating.method, update: renaming.method }),
    ...keptNowhere,
    name: 'roles',
    load: async () => ({ ok: true, value: roles }),
  });
  directory.compose({ name: 'Lawyer' });
  const saving = directory.saveComposed();
  // Typed while the entry is being created. The form then takes over the id "1" and keeps the
  // note, so the next save changes this entry instead of making a second.
  directory.compose({ note: 'short' });
  await later();
  const lawyer = { id: '1', name: 'Lawyer' };
  creating.answer(0, { ok: true, value: [lawyer] });
  expect(await saving).toEqual({ ok: true, made: lawyer });
  expect(directory.composed()).toMatchObject({ id: '1', name: 'Lawyer', note: 'short' });

  directory.edit(null);
  directory.compose({ name: 'Nurse' });
  // A look at another one.
  directory.edit('1');
  directory.compose({ note: 'shorter' });
  // Opening the entry that is already open must not reset what was typed into it.
  directory.edit('1');
  expect(directory.composed().note).toBe('shorter');
  directory.edit(null);
  directory.saveComposed();
  await later();
  creating.answer(1, { ok: false, status: 422, message: 'The limit is 20' });
  await later();
  // The draft of the new entry outlived the look at another one and the refusal, so it can be sent
  // again.
  expect(directory.composed()).toMatchObject({ id: null, name: 'Nurse' });

  // Two presses on the same draft share one request, and both get its answer.
  const presses = [directory.saveComposed(), directory.saveComposed()];
  await later();
  directory.edit('1');
  creating.answer(2, { ok: true, value: [lawyer, { id: '2', name: 'Nurse' }] });
  expect((await Promise.all(presses)).map(({ ok }) => ok)).toEqual([true, true]);
  directory.edit(null);
  // Three creations in all: Lawyer, the refused Nurse, and one for the double press. The saved
  // draft is gone, though another entry was open when its answer came.
  expect([creating.method.mock.calls.length, directory.composed().name]).toEqual([3, '']);

  // Meanwhile a phone has added one.
  directory.edit('1');
  directory.compose({ name: 'Judge' });
  const renamed = directory.saveComposed();
  directory.compose({ note: 'stern' });
  await later();
  // The answer also holds an entry that is new here. The form must stay with id "1" and not take
  // Cook for the one just saved.
  renaming.answer(0, {
    ok: true,
    value: [
      { id: '1', name: 'Judge' },
      { id: '3', name: 'Cook' },
    ],
  });
  await renamed;
  expect(directory.composed()).toMatchObject({ id: '1', name: 'Judge', note: 'stern' });
});

it('reads the people again when a change is answered without them', async () => {
  let stored = [{ id: '1', name: 'Ada' }];
  const { people } = createRecords({
    ...bridge<RecordsPorts>(keptNowhere),
    api: bridge<RecordsPorts['api']>({
      getPersonas: async () => ({ ok: true, body: { personas: stored } }),
      createPerson: async (name: string) => {
        stored = [...stored, { id: '2', name }];
        // The answer names no people, so without another read Max would be missing from the list.
        return { ok: true, body: {} };
      },
    }),
  });
  await people.load();
  people.compose({ name: 'Max' });
  await people.saveComposed();
  expect(people.items().map(({ name }) => name)).toEqual(['Ada', 'Max']);
});

it('begins with the words of the last run, and stores none under another address', async () => {
  const storage = new Map([['murvo.words.v1:a@b.c', JSON.stringify({ dict: ['Ada'], about: 'me' })]]);
  const reading = answeredLater<object>();
  let email = 'a@b.c';
  // The other reads fail, so only the dictionary brings anything new, and the restored "me" has to
  // last.
  const refused = async () => REFUSED;
  const { words, dictionary, profile } = createRecords({
    ...bridge<RecordsPorts>(keptNowhere),
    api: bridge<RecordsPorts['api']>({
      getDictionary: reading.method,
      getWritingProfile: refused,
      getPersonas: refused,
      getRoles: refused,
      getProfessions: refused,
    }),
    email: () => email,
    storage: { getItem: (key) => storage.get(key) ?? null, setItem: (key, value) => void storage.set(key, value) },
  });
  const loading = words.loadWords();
  // Looked at before any answer: these come from storage alone.
  expect([dictionary.dictionaryTerms(), profile.about()]).toEqual([['Ada'], 'me']);
  // The address changes while the read is open. What arrives belongs to the earlier one and may
  // only be stored there.
  email = 'x@y.z';
  reading.answer(0, terms('Berlin'));
  await later();
  await loading;
  expect([...storage.keys()]).toEqual(['murvo.words.v1:a@b.c']);
  expect(JSON.parse([...storage.values()][0] ?? '')).toMatchObject({ dict: ['Berlin'], about: 'me' });
});
