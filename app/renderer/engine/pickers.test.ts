import { expect, it } from 'vitest';
import type { Refusal } from '../../shared/channels/define';
import type { PublicSettings } from '../../shared/settings';
import type { Person, Role } from '../../shared/words';
import { createAsking } from '../records/asking';
import { createDirectory, listIn, peopleIn, rolesIn } from '../records/directory';
import { keptNowhere } from '../records/testing';
import { createChoices } from './choices';
import { createPickers, type PickersPorts } from './pickers';

const settled = () => new Promise((resolve) => setTimeout(resolve));
const refused = { ok: false, status: 0 } as const;
const role = (id: string) => ({ id, name: id.toUpperCase() });

interface Answers extends Partial<PickersPorts['api']> {
  getRoles?: () => Promise<{ ok: true; body: { roles: Role[] } } | Refusal>;
  getPersonas?: () => Promise<{ ok: true; body: { personas: Person[] } } | Refusal>;
}

function newPickers(api: Answers, settings: Partial<PublicSettings> = {}) {
  const { ask, accountLeft } = createAsking();
  const { getRoles = async () => refused, getPersonas = async () => refused } = api;
  const unused = async () => refused;
  const rest = { create: unused, update: unused, remove: unused };
  const roles = createDirectory<Role>({
    ...keptNowhere,
    ...rest,
    name: 'roles',
    load: async () => listIn(await ask(getRoles), rolesIn),
  });
  const people = createDirectory<Person>({
    ...keptNowhere,
    ...rest,
    name: 'people',
    load: async () => listIn(await ask(getPersonas), peopleIn),
  });
  const choices = createChoices();
  if (settings.defaultRole) choices.restore('role', settings.defaultRole);
  const saved: Partial<PublicSettings>[] = [];
  const complaints: (string | undefined)[] = [];
  const pickers = createPickers({
    api: {
      getModels: async () => ({ ...refused, families: [], selected: null }),
      setModel: async () => refused,
      ...api,
    },
    people,
    roles,
    choices,
    settings: () => settings,
    saveSettings: (changed) => saved.push(changed),
    complain: (answer) => complaints.push(answer?.message),
  });
  return { choices, pickers, people, accountLeft, saved, complaints };
}

it('never shows the roles of an account that was left meanwhile', async () => {
  const answers: ((id: string) => void)[] = [];
  const { choices, pickers, accountLeft } = newPickers({
    getRoles: () => new Promise((resolve) => answers.push((id) => resolve({ ok: true, body: { roles: [role(id)] } }))),
  });
  pickers.follow(true);
  pickers.follow(true);
  pickers.follow(false);
  accountLeft();
  await settled();
  pickers.follow(true);
  expect(answers).toHaveLength(2);
  answers[1]?.('new');
  await settled();
  answers[0]?.('old');
  await settled();
  expect(choices.rows('role').map(({ value }) => value)).toEqual(['', 'new']);
});

it('keeps the saved role while the roles cannot be read, and reads them again', async () => {
  let isDown = true;
  const { choices, pickers } = newPickers(
    { getRoles: async () => (isDown ? refused : { ok: true, body: { roles: [role('r1')] } }) },
    { defaultRole: 'r1' },
  );
  pickers.follow(true);
  await settled();
  expect(choices.value('role')).toBe('r1');
  isDown = false;
  pickers.follow(true);
  await settled();
  expect([choices.value('role'), choices.isProvisional('role')]).toEqual(['r1', false]);
});

it('sends nothing more to a person who was deleted', async () => {
  const personas = [{ id: '8', name: 'Anna' }];
  const { choices, people, saved } = newPickers(
    { getPersonas: async () => ({ ok: true, body: { personas } }) },
    { defaultAudience: 'persona:7' },
  );
  choices.restore('audience', 'persona:7');
  await people.load();
  expect(saved).toEqual([{ defaultAudience: 'none' }]);
  expect(choices.value('audience')).toBe('none');
});

it('brings the model back that really writes when another is refused', async () => {
  const { choices, pickers, complaints } = newPickers({
    getModels: async () => ({ ok: true, body: { families: [role('a'), role('b')], selected: 'a' } }),
    setModel: async () => ({ ...refused, message: 'not in your plan' }),
  });
  await pickers.loadModels();
  choices.setPick('model', 'b');
  expect(await pickers.modelTaken()).toBe(false);
  await settled();
  expect(choices.value('model')).toBe('a');
  expect(complaints).toEqual(['not in your plan']);
});
