import { expect, it } from 'vitest';
import { createRecords, type RecordsPorts } from '.';
import { forgetKept } from './kept-here';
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

it('keeps what is typed anywhere for the page that comes after, for its writer alone, and not beyond the account', () => {
  const storage = newStorage();
  const pageOf = (email: string) =>
    createRecords({ ...bridge<RecordsPorts>({}), api: bridge({}), email: () => email, storage });
  const typed = ({ people, roles, profile, journal, typed, toSay, support, cardWords }: ReturnType<typeof pageOf>) => [
    ...[people.composed().name, roles.composed().name, profile.about(), journal.unsavedText('a')],
    ...[typed.value(), toSay.value(), support.draft(), cardWords.value()],
  ];
  const nothing = typed(pageOf(ADA));

  const page = pageOf(ADA);
  page.people.compose({ name: 'Max' });
  page.roles.compose({ name: 'Baker' });
  page.profile.editAbout('I bake.');
  page.journal.editText('a', 'Bread.');
  page.typed.type('Rolls.');
  page.toSay.type('Cakes.');
  page.support.editDraft('Help.');
  page.cardWords.type('Short.');
  const all = ['Max', 'Baker', 'I bake.', 'Bread.', 'Rolls.', 'Cakes.', 'Help.', 'Short.'];
  expect([typed(pageOf(ADA)), typed(pageOf('max@example.org'))]).toEqual([all, nothing]);

  // A form that was only opened has nothing that anybody would miss.
  page.cardWords.open('As saved.');
  expect([page.cardWords.value(), pageOf(ADA).cardWords.value()]).toEqual(['As saved.', null]);

  forgetKept(ADA, storage);
  expect([Object.keys(storage), typed(pageOf(ADA))]).toEqual([[], nothing]);
});
