/*
 * Registers the same four handlers twice, once for an account's roles and once for its personas,
 * plus two for the model family it has chosen. A request body goes through readPerson before it
 * touches a list, the list is changed in place on the account, and changed() follows. The list
 * routes answer with the full list.
 */
import type { Service } from '../context';
import { type Fields, invalid, jsonBody, optionalText, Refusal, textField } from '../input';
import { newId } from '../state';

const AT_MOST = 20;
const NAME = 40;

/** Honest names for what is written by rules. */
export const FAMILIES = [
  { id: 'auto', name: 'Plain rules', note: 'tidy' },
  { id: 'literal', name: 'Word for word', note: 'literal' },
];

/**
 * Trimming comes before the cut, so leading spaces use up none of the 40 characters, and a name of
 * spaces alone is refused. Long names and notes are shortened here without an error.
 */
function readPerson(fields: Fields, noteLength: number) {
  const name = textField(fields, 'name').trim().slice(0, NAME);
  if (!name) throw new Refusal(422, 'name must not be empty');
  return { name, note: (optionalText(fields, 'note') ?? '').trim().slice(0, noteLength) };
}

export function peopleRoutes({ app, changed }: Service) {
  const lists = [
    { path: '/v1/roles', list: 'roles', note: 600 },
    { path: '/v1/personas', list: 'personas', note: 1000 },
  ] as const;

  for (const { path, list, note } of lists) {
    app.get(path, (c) => c.json({ [list]: c.get('account')[list] }));

    app.post(path, (c) => {
      const account = c.get('account');
      const fields = jsonBody(c);
      const person = { id: newId(), ...readPerson(fields, note) };
      // With 19 entries one more is accepted, with 20 it is refused.
      if (account[list].length >= AT_MOST)
        throw new Refusal(422, `The limit is ${AT_MOST}: remove one to add another.`);
      if (list === 'roles') account.roles.push({ ...person, preset: optionalText(fields, 'preset') ?? '' });
      else account.personas.push(person);
      changed();
      return c.json({ [list]: account[list] });
    });

    app.put(`${path}/:id`, (c) => {
      const account = c.get('account');
      const person = account[list].find(({ id }) => id === c.req.param('id'));
      if (!person) throw new Refusal(404, 'This entry no longer exists.');
      // readPerson throws before anything is assigned, so a refused body leaves the entry as it
      // was. Its result has no id or preset, so both survive the update.
      Object.assign(person, readPerson(jsonBody(c), note));
      changed();
      return c.json({ [list]: account[list] });
    });

    app.delete(`${path}/:id`, (c) => {
      const account = c.get('account');
      const at = account[list].findIndex(({ id }) => id === c.req.param('id'));
      // Without the check, an unknown id would give -1 and splice would remove the last entry.
      if (at >= 0) account[list].splice(at, 1);
      changed();
      return c.json({ [list]: account[list] });
    });
  }

  app.get('/v1/model', (c) => c.json({ families: FAMILIES, selected: c.get('account').family }));

  app.put('/v1/model', (c) => {
    const family = textField(jsonBody(c), 'family');
    if (!FAMILIES.some(({ id }) => id === family)) throw invalid('family', 'is unknown here');
    c.get('account').family = family;
    changed();
    return c.json({ families: FAMILIES, selected: family });
  });
}
