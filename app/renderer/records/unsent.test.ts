import { expect, it } from 'vitest';
import { createRecords, type RecordsPorts } from '.';
import { emptyForms, forgetKept } from './kept-here';
import { bridge } from './testing';

const ADA = 'ada@example.org';

/** As in a page, its entries are its properties. */
const newStorage = (): Storage =>
  Object.create({
    getItem(this: Record<string, string>, key: string) {
      return this[key] ?? null;
    },
    setItem(this: Record<string, string>, key: string, value: string) {
      this[key] = value;
    },
    removeItem(this: Record<string, string>, key: string) {
      delete this[key];
    },
  });

it('keeps what is typed anywhere for the page that comes after, for its writer alone, and forms for this run alone', () => {
  const storage = newStorage();
  const pageOf = (email: string, run = 'first') => {
    emptyForms(run, storage);
    return createRecords({ ...bridge<RecordsPorts>({ storage }), api: bridge({}), email: () => email });
  };
  type Page = ReturnType<typeof pageOf>;
  const texts = ({ typed, toSay, newWord, newBan, cardWords }: Page) => [typed, toSay, newWord, newBan, cardWords];
  const typed = (page: Page) => [
    ...[page.people.composed().name, page.roles.composed().name, page.profile.about(), page.journal.unsavedText('a')],
    ...[page.support.draft(), page.questions.value().a, page.cardAxes.value()?.a],
    ...texts(page).map(({ value }) => value()),
  ];
  const nothing = typed(pageOf(ADA));

  // An earlier version kept it by the address as it was typed, once without capitals.
  storage.setItem('murvo.typed.v1:ada@example.org', '""');
  storage.setItem('murvo.typed.v1:Ada@example.org', '"Rolls."');
  const older = pageOf('Ada@example.org').typed;
  expect(older.value()).toBe('Rolls.');
  older.type('');
  expect(pageOf('Ada@example.org').typed.value()).toBe('');

  const page = pageOf(ADA);
  page.people.compose({ name: 'Max' });
  page.roles.compose({ name: 'Baker' });
  page.profile.editAbout('I bake.');
  page.journal.editText('a', 'Bread.');
  page.support.editDraft('Help.');
  page.questions.type({ a: 'When?' });
  page.cardAxes.type({ a: 1 });
  for (const { type } of texts(page)) type('Cakes.');
  const all = ['Max', 'Baker', 'I bake.', 'Bread.', 'Help.', 'When?', 1, ...texts(page).map(() => 'Cakes.')];
  expect([typed(pageOf('ADA@example.org')), typed(pageOf('max@example.org'))]).toEqual([all, nothing]);

  // A form that was only opened has nothing that anybody would miss.
  page.cardWords.open('As saved.');
  expect([page.cardWords.value(), pageOf(ADA).cardWords.value()]).toEqual(['As saved.', null]);

  expect(typed(pageOf(ADA, 'second')).filter(Boolean)).toEqual(['Help.', 'Cakes.']);
  forgetKept(ADA, storage);
  expect(typed(pageOf(ADA, 'second'))).toEqual(nothing);
});
